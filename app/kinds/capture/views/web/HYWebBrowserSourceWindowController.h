#pragma once

#include "app/window/sourcelist/PopoverSlot.h"
#include "platform/ui/WindowController.h"

#include <QDeadlineTimer>

class QScrollArea;

namespace vela {

class Button;
class HYCroppingViewController;
class HYWebBrowserSource;
class HYWindowCaptureSourceCroppingCanvasView;
class PageLoginViewController;
class PageQuestionViewController;
class TextField;
class Toolbar;

// The window in which the user browses, sizes and crops the page of a web source. It has the page's view while it is
// open. The page keeps its size, and is scrolled, where the screen is too small for it.
class HYWebBrowserSourceWindowController : public WindowController {
public:
    explicit HYWebBrowserSourceWindowController(const Ref<HYWebBrowserSource>& source);
    void showWindow() override;
    Responder* nextResponder() const override;

protected:
    void setup() override;
    QWidget* loadWindow() override;
    void windowDidLoad() override;
    void windowWillClose() override;

private:
    class Window;
    void addSourceAction(const QString& name, std::function<void(HYWebBrowserSource&)> run);
    Toolbar* makeToolbar();
    Button* addButton(const QString& image, const QString& toolTip, const QString& action);
    void loadWindowControllerStates();
    void showWhatPageWants();
    int heightBesidePage() const;
    void fitWindowToPage();
    void windowDidResize();
    bool letsPageHave(const QMouseEvent& event);

    const Weak<HYWebBrowserSource> source_;
    Toolbar* toolbar_ = nullptr;
    Button *back_ = nullptr, *forward_ = nullptr, *cropping_ = nullptr, *mouse_ = nullptr, *transparency_ = nullptr;
    Button* settings_ = nullptr;
    TextField* urlField_ = nullptr;
    QScrollArea* scrollArea_ = nullptr;
    HYWindowCaptureSourceCroppingCanvasView* canvas_ = nullptr;
    Ref<PageLoginViewController> login_;
    Ref<PageQuestionViewController> question_;
    Ref<HYCroppingViewController> footer_;
    PopoverSlot popover_;
    std::vector<Token> observers_;
    Token browsing_;
    // Nobody tells who resized a window. Soon after we asked it is the window manager's answer; else it is the user,
    // and steps that follow closely are one drag.
    QDeadlineTimer answerExpected_{0}, dragGoesOn_{0};
    bool isFollowingWindow_ = false;
};

} // namespace vela
