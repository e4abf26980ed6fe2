#include "app/kinds/capture/views/desktop/HYWindowCaptureSourceCroppingViewController.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/kinds/capture/desktop/HYWindowCaptureVideoSource.h"
#include "app/kinds/capture/views/cropping/HYCroppingViewController.h"
#include "app/kinds/capture/views/cropping/HYWindowCaptureSourceCroppingCanvasView.h"
#include "platform/ui/SegmentedControl.h"

#include <QScrollArea>

namespace vela {

using Controller = HYWindowCaptureSourceCroppingViewController;

namespace {
constexpr int actualScale = 3, largestScale = 6;
}

QWidget* Controller::loadView() {
    croppingCanvas_ = new HYWindowCaptureSourceCroppingCanvasView;
    croppingCanvas_->setDataSource(source_);
    croppingCanvasContainer_ = new QScrollArea;
    croppingCanvasContainer_->setFixedSize(640, 400);
    croppingCanvasContainer_->setAlignment(Qt::AlignCenter);
    croppingCanvasContainer_->setWidget(croppingCanvas_);
    viewStyleSelection_ = new SegmentedControl;
    for (const char* title : {"Fit", "Zoom In", "Zoom Out", "Actual Size"}) viewStyleSelection_->addSegment(title);
    QObject::connect(viewStyleSelection_, &SegmentedControl::pressed, viewStyleSelection_,
                     [this](int segment) { updateViewScale(ViewStyle(segment)); });
    const auto numbers = make<HYCroppingViewController>();
    numbers->representedObject = source_;

    Form form(this, Form::Style::SourceCard);
    form.wide(new Label(source_->summaryLine(), Font::Name)).add(viewStyleSelection_);
    form.wide(croppingCanvasContainer_);
    form.child(numbers);
    return form.view();
}

void Controller::viewDidAppear() {
    viewStyleSelection_->selectExactlyThisSegment(Fit);
    updateViewScale(Fit);
    croppingCanvas_->setFocus();
    source_->activateForRenderingTarget(HYRenderingTargetCropPreview);
    activation_ = Token([source = source_] { source->deactivateForRenderingTarget(HYRenderingTargetCropPreview); });
    const auto refresh = [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->updateWindowImageForNewVideoFrame();
    };
    refresh_ = Timer(Queue::main(), Seconds(1.0 / 30), refresh, Seconds(0));
}

void Controller::viewDidDisappear() {
    refresh_.cancel();
    activation_.reset();
}

void Controller::updateWindowImageForNewVideoFrame() {
    const VideoFrameRef frame = source_->uncroppedVideoFrame();
    if (std::exchange(shown_, frame) == frame) return;
    croppingCanvas_->updateWithNewImage(frame ? PixelBuffer::image(frame->imageBuffer()) : QImage());
    applyScale();
}

void Controller::updateViewScale(ViewStyle style) {
    if (style == ZoomIn)
        imageScale_ = imageScale_ == 0 ? actualScale : std::min(imageScale_ + 1, largestScale);
    else if (style == ZoomOut)
        imageScale_ = std::max(imageScale_ - 1, 1);
    else
        imageScale_ = style == Fit ? 0 : actualScale;
    applyScale();
}

void Controller::applyScale() {
    const QSizeF picture = croppingCanvas_->contentSize(), room = croppingCanvasContainer_->maximumViewportSize();
    const double fitting = std::min(room.width() / picture.width(), room.height() / picture.height());
    croppingCanvas_->setMagnification(imageScale_ == 0 ? fitting : std::exp2(imageScale_ - actualScale));
}

} // namespace vela
