#pragma once

#include "platform/threads/Queue.h"
#include "platform/ui/ViewController.h"

class QScrollArea;

namespace vela {

class HYWindowCaptureSourceCroppingCanvasView;
class HYWindowCaptureVideoSource;
class NMVideoFrame;
class SegmentedControl;

// A window's whole picture under its crop frame, at several magnifications. While it is on screen the source is active.
class HYWindowCaptureSourceCroppingViewController : public ViewController {
public:
    enum ViewStyle { Fit, ZoomIn, ZoomOut, ActualSize };
    explicit HYWindowCaptureSourceCroppingViewController(const Ref<HYWindowCaptureVideoSource>& source)
        : source_(source) {}
    void updateViewScale(ViewStyle style);

protected:
    QWidget* loadView() override;
    void viewDidAppear() override;
    void viewDidDisappear() override;

private:
    void updateWindowImageForNewVideoFrame();
    void applyScale();

    const Ref<HYWindowCaptureVideoSource> source_;
    HYWindowCaptureSourceCroppingCanvasView* croppingCanvas_ = nullptr;
    QScrollArea* croppingCanvasContainer_ = nullptr;
    SegmentedControl* viewStyleSelection_ = nullptr;
    int imageScale_ = 0; // 0 fits; from 1 on each step doubles
    std::shared_ptr<NMVideoFrame> shown_;
    Token activation_;
    Timer refresh_;
};

} // namespace vela
