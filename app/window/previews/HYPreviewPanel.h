#pragma once

#include "platform/ui/WindowController.h"

namespace vela {

class AspectLock;
class Button;
class Menu;
class Show;

// A window of its own for a picture of a show. Its menu, at a right click or from the button in its corner, scales it,
// floats it above other windows and takes its title bar away.
class HYPreviewPanel : public WindowController {
public:
    enum Scale { HalfSize = 0, ActualSize = 1, DoubleSize = 2, FitScreen = 3 }; // the tags of the menu's items

    // Takes the view over.
    HYPreviewPanel(const Ref<Show>& show, QWidget* contentView);
    QWidget* contentView() const { return contentView_; }

    // For the controller. Each may be empty.
    std::function<void()> didResize, didChangeState, willClose;
    std::function<void(bool isVisible)> didChangeOcclusion; // true and false in turns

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
    // Takes the place of maximizing: to the show's size or, with Ctrl, that of the screen; and back again.
    void zoom(bool fitsScreen);
    // The largest rectangle of these proportions in the middle of the frame.
    static QRectF fitWithinFrame(const QRectF& frame, QSizeF aspect);

protected:
    void setup() override;
    QWidget* loadWindow() override;
    void windowWillClose() override;

private:
    class Watcher;
    void handle(QObject* receiver, QEvent* event);
    void setExposed(bool isExposed);
    void toggleFlag(Qt::WindowType flag);
    void popUpResizeMenu();

    const Weak<Show> show_;
    QWidget* const contentView_;
    AspectLock* aspectLock_ = nullptr;
    Button* actionButton_ = nullptr;
    Menu* resizeMenu_ = nullptr;
    QRect unzoomedFrame_;
    bool isExposed_ = false;
};

} // namespace vela
