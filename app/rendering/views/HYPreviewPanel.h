#pragma once

#include "controls/windows/HYEventHandlingWindow.h"

namespace vela {

class AspectLock;
class Button;
class Menu;
class Show;

// A window of its own for a picture of a show. Its menu, at a right click or from the button in its corner, scales it,
// floats it above other windows and takes its title bar away. Actions that it does not answer go on to the show.
class HYPreviewPanel : public HYEventHandlingWindow {
public:
    enum Scale { HalfSize = 0, ActualSize = 1, DoubleSize = 2, FitScreen = 3 }; // the tags of the menu's items

    // Takes the view over.
    HYPreviewPanel(const Ref<Show>& show, QWidget* contentView);
    QWidget* contentView() const { return contentView_; }
    Responder* nextResponder() const override;

    // For the controller. Each may be empty.
    std::function<void()> didResize, didChangeState, willClose;
    std::function<void(bool isVisible)> didChangeOcclusion; // true and false in turns
    std::function<bool()> shouldClose;

    bool isFloating();
    void floatWindow();
    bool isBorderless();
    void hideTitleBar(); // or shows it again
    void toggleFullScreen();

    // The content becomes so many points for each pixel of the show; the top left corner stays.
    void setScaleFactor(double scale);
    // The content keeps these proportions while the user resizes the window.
    void setContentAspectRatio(QSize aspect);
    void performScale(int tag);
    // The largest rectangle of these proportions in the middle of the frame.
    static QRectF fitWithinFrame(const QRectF& frame, QSizeF aspect);

protected:
    void setup() override;
    QWidget* loadWindow() override;
    bool windowShouldClose() override { return !shouldClose || shouldClose(); }
    void windowWillClose() override;

private:
    class Watcher;
    void handle(QObject* receiver, QEvent* event);
    void setExposed(bool isExposed);
    void toggleFlag(Qt::WindowType flag);
    void popUpResizeMenu();
    QSize extraSize();

    const Weak<Show> show_;
    QWidget* const contentView_;
    AspectLock* aspectLock_ = nullptr;
    Button* actionButton_ = nullptr;
    Menu* resizeMenu_ = nullptr;
    bool isExposed_ = false;
};

} // namespace vela
