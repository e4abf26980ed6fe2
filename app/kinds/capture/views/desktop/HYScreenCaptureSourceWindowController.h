#pragma once

#include "platform/capture/Screens.h"
#include "platform/ui/WindowController.h"

namespace vela {

class HYScreenCaptureVideoSource;

// A frame above all windows whose hollow middle is what the source captures. It is moved by its border and resized by
// the border's rim. Capture rests during a drag, and the source gets the area at its end.
class HYScreenCaptureSourceWindowController : public WindowController {
public:
    explicit HYScreenCaptureSourceWindowController(const Ref<HYScreenCaptureVideoSource>& source) : source_(source) {}
    std::function<void()> onClosedByUser;
    void showWindow() override;

protected:
    QWidget* loadWindow() override;
    void windowDidLoad() override;
    void windowWillClose() override;

private:
    class Frame;
    struct Area {
        DisplayInfo display;
        QRectF rect;
    };
    Frame& frame();
    // As the source counts it, on the display that has most of the frame. None when it lies on no display.
    std::optional<Area> screenCaptureSourceRect();
    void takeWindowPositionFromSource();
    void updateScreenCaptureSourceGeometry();
    void updateWindowTitle();

    const Ref<HYScreenCaptureVideoSource> source_;
    std::vector<Token> observers_;
};

} // namespace vela
