#include "app/window/sourcelist/editors/HYFilteredVideoSourceParametersViewController.h"

#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"

namespace vela {

namespace {

QSize estimateVideoSize(const HYSource& source) {
    const QSize size = source.expectedVideoFrameSize();
    return size.isEmpty() && source.show() ? source.show()->videoSize() : size;
}

// A source as it looks before one of its filters, so that a key is set up on the corrected green.
class SourceBeforeFilter : public Object, public RenderedSource {
public:
    SourceBeforeFilter(const Ref<HYSource>& source, const Ref<HYFilter>& filter) : source_(source), filter_(filter) {}

    QString identifier() const override { return source_->identifier(); }
    QString name() const override { return source_->name(); }
    HYVideoSourceType type() const override { return source_->type(); }
    void activateForRenderingTarget(HYRenderingTarget target) override { source_->activateForRenderingTarget(target); }
    void deactivateForRenderingTarget(HYRenderingTarget target) override {
        source_->deactivateForRenderingTarget(target);
    }
    void startRolling(double time) override { source_->startRolling(time); }
    void cycleWithLayerTime(double time, double duration) override { source_->cycleWithLayerTime(time, duration); }
    VideoFrameRef unfilteredVideoFrame() const override {
        const PixelBufferRef picture = filter_->pictureBefore();
        return picture ? std::make_shared<NMCoreVideoFrame>(picture) : source_->unfilteredVideoFrame();
    }

private:
    const Ref<HYSource> source_;
    const Ref<HYFilter> filter_;
};

} // namespace

HYFilteredVideoSourceParametersViewController::HYFilteredVideoSourceParametersViewController(
    const Ref<HYSource>& source, const Ref<HYFilter>& filter)
    : SourceParametersViewController(source->show(), filter, filter, estimateVideoSize(*source)),
      source_(source),
      filter_(filter) {}

void HYFilteredVideoSourceParametersViewController::setup() {
    SourceParametersViewController::setup();
    renderingEngine()->delegate = refOf(this);
}

void HYFilteredVideoSourceParametersViewController::renderingEngineAsksForResizing(HYFilterRenderingEngine&,
                                                                                   QSize size) {
    Queue::main().async([weak = weakOf(this), size] {
        if (const auto self = weak.lock()) self->setVideoSize(size);
    });
}

Ref<HYProtocolRenderer> HYFilteredVideoSourceParametersViewController::makeCopy(const HYProtocolRenderer& live) const {
    const auto& known = live.compositionTemplate(); // which says what it may load
    const auto copy = known ? make<HYFilter>(known) : make<HYFilter>(live.composition());
    copy->syncValuesFromRenderer(live);
    copy->parentSource = source_;
    copy->setPreviewMode(true);
    copy->setSource(make<SourceBeforeFilter>(source_, filter_), CompositionInputImageKey);
    return copy;
}

bool HYFilteredVideoSourceParametersViewController::isEdited(const QString& inputKey) const {
    return inputKey != CompositionInputImageKey && SourceParametersViewController::isEdited(inputKey);
}

} // namespace vela
