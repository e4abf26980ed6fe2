#include "app/window/sourcelist/editors/HYFilteredVideoSourceParametersViewController.h"

#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"

namespace vela {

namespace {

QSize estimateVideoSize(const HYSource& source) {
    const QSize size = source.expectedVideoFrameSize();
    return size.isEmpty() && source.show() ? source.show()->videoSize() : size;
}

} // namespace

HYFilteredVideoSourceParametersViewController::HYFilteredVideoSourceParametersViewController(
    const Ref<HYSource>& source, const Ref<HYFilter>& filter)
    : SourceParametersViewController(source->show(), filter, filter, estimateVideoSize(*source)), source_(source) {}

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
    const auto copy = make<HYFilter>(live.composition());
    copy->syncValuesFromRenderer(live);
    copy->parentSource = source_;
    copy->setPreviewMode(true);
    copy->setSource(source_, CompositionInputImageKey);
    return copy;
}

bool HYFilteredVideoSourceParametersViewController::isEdited(const QString& inputKey) const {
    return inputKey != CompositionInputImageKey && SourceParametersViewController::isEdited(inputKey);
}

} // namespace vela
