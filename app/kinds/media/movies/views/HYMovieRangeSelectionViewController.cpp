#include "app/kinds/media/movies/views/HYMovieRangeSelectionViewController.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/core/audio/waveforms/HYAudioWaveformGenerator.h"
#include "app/kinds/media/movies/views/HYFramedSelectionRangeControl.h"
#include "app/kinds/media/movies/views/HYThumbnailStripGenerator.h"
#include "app/window/editors/controls/HYPlayheadControl.h"

namespace vela {

using Delegate = HYMovieRangeSelectionViewControllerDelegate;

HYMovieRangeSelectionViewController::HYMovieRangeSelectionViewController(const AssetRef& asset,
                                                                         const MediaTime& duration)
    : duration_(duration) {
    if (asset && asset->firstTrack(MediaType::Video))
        thumbnails_ = std::make_unique<HYThumbnailStripGenerator>(asset);
    else if (asset)
        waveform_ = std::make_shared<HYAudioWaveformGenerator>(QUrl::fromLocalFile(asset->path()));
}

HYMovieRangeSelectionViewController::~HYMovieRangeSelectionViewController() = default;

QWidget* HYMovieRangeSelectionViewController::loadView() {
    constexpr int width = 480, stripHeight = 46, playheadHeight = 16, gap = 4;
    const HYTheme& theme = HYTheme::sharedTheme();
    auto* view = new QWidget;
    view->setFixedSize(width, stripHeight + gap + playheadHeight);
    thumbnailStripView_ = new HYThemeView(theme.wellColor);
    thumbnailStripView_->setParent(view);

    rangeControl_ = new HYFramedSelectionRangeControl(view);
    rangeControl_->setObjectName("range");
    rangeControl_->resize(width, stripHeight);
    rangeControl_->setDuration(duration_.seconds());
    rangeControl_->handleFillColor = Qt::yellow;
    rangeControl_->handleStrokeColor = rangeControl_->frameColor = rangeControl_->deselectionColor = theme.wellColor;
    rangeControl_->deselectionColor.setAlphaF(0.7f);
    rangeControl_->selectionColor = Qt::transparent;
    const QRect strip = rangeControl_->layoutBounds().toRect();
    thumbnailStripView_->setGeometry(strip);

    playheadControl_ = new HYPlayheadControl(view);
    playheadControl_->setGeometry(strip.x(), stripHeight + gap, strip.width(), playheadHeight);
    playheadControl_->playheadWidth = 2;
    playheadControl_->setDuration(duration_.seconds());
    connectControls();
    return view;
}

void HYMovieRangeSelectionViewController::connectControls() {
    const auto ofRange = [this](void (Delegate::*tell)(TimePointType, const MediaTime&)) {
        return [this, tell](double seconds) {
            const bool isIn = rangeControl_->operation() == HYRangeControl::Operation::DragLowerHandle;
            if (const auto told = delegate.lock())
                ((*told).*tell)(isIn ? TimePointType::In : TimePointType::Out, MediaTime::fromSeconds(seconds));
        };
    };
    const auto ofPlayhead = [this](void (Delegate::*tell)(const MediaTime&)) {
        return [this, tell](double seconds) {
            if (const auto told = delegate.lock()) ((*told).*tell)(MediaTime::fromSeconds(seconds));
        };
    };
    rangeControl_->mouseDownHandler = ofRange(&Delegate::rangeSelectionDidBeginDrag);
    rangeControl_->mouseDraggedHandler = ofRange(&Delegate::rangeSelectionDidDrag);
    rangeControl_->mouseUpHandler = ofRange(&Delegate::rangeSelectionDidEndDrag);
    playheadControl_->mouseDownHandler = ofPlayhead(&Delegate::playheadDidBeginDrag);
    playheadControl_->mouseDraggedHandler = ofPlayhead(&Delegate::playheadDidDrag);
    playheadControl_->mouseUpHandler = ofPlayhead(&Delegate::playheadDidEndDrag);
}

void HYMovieRangeSelectionViewController::viewDidAppear() {
    if (thumbnails_) thumbnails_->fillWithThumbnailStrip(*thumbnailStripView_);
    if (waveform_) waveform_->fillWithWaveform(*thumbnailStripView_);
}

void HYMovieRangeSelectionViewController::setRange(const TimeRange& range) {
    rangeControl_->setRange(range.start.seconds(), range.end().seconds());
}

void HYMovieRangeSelectionViewController::setPlayheadPosition(const MediaTime& position) {
    playheadControl_->setPlayheadPosition(position.seconds());
}

MediaTime HYMovieRangeSelectionViewController::playheadPosition() const {
    return MediaTime::fromSeconds(playheadControl_->playheadPosition());
}

} // namespace vela
