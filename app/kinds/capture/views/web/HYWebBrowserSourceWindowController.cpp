#include "app/kinds/capture/views/web/HYWebBrowserSourceWindowController.h"

#include "app/base/uikit/controls/fields/HYObfuscatingTextField.h"
#include "app/core/show/ShowWindow.h"
#include "app/kinds/capture/views/cropping/HYCroppingViewController.h"
#include "app/kinds/capture/views/cropping/HYWindowCaptureSourceCroppingCanvasView.h"
#include "app/kinds/capture/views/web/HYWebBrowserWindowSettingsViewController.h"
#include "app/kinds/capture/views/web/PageLoginViewController.h"
#include "app/kinds/capture/views/web/PageQuestionViewController.h"
#include "app/kinds/capture/web/HYWebBrowserSource.h"
#include "app/kinds/capture/web/WebPageHost.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/Toolbar.h"
#include "platform/web/WebPage.h"

#include <QApplication>
#include <QBoxLayout>
#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QScreen>
#include <QScrollArea>

namespace vela {

namespace {

constexpr int leastWidth = 200, answerMilliseconds = 1000, dragPauseMilliseconds = 1000;

const bool added = [] {
    HYWebBrowserSource::windowController = [](const Ref<HYWebBrowserSource>& source) -> Ref<WindowController> {
        return make<HYWebBrowserSourceWindowController>(source);
    };
    return true;
}();

} // namespace

class HYWebBrowserSourceWindowController::Window : public QWidget {
public:
    Weak<HYWebBrowserSourceWindowController> controller;

    void resizeEvent(QResizeEvent* event) override {
        if (const auto owner = controller.lock(); owner && event->spontaneous()) owner->windowDidResize();
    }
};

HYWebBrowserSourceWindowController::HYWebBrowserSourceWindowController(const Ref<HYWebBrowserSource>& source)
    : source_(source) {}

// The window is one of the show's.
Responder* HYWebBrowserSourceWindowController::nextResponder() const {
    const auto source = source_.lock();
    return source ? responderBesideMainWindow(source->show()) : nullptr;
}

void HYWebBrowserSourceWindowController::addSourceAction(const QString& name,
                                                         std::function<void(HYWebBrowserSource&)> run) {
    addAction(name, [this, run = std::move(run)](const ActionSender&) {
        if (const auto source = source_.lock(); source && source->pageHost()->page()) run(*source);
    });
}

void HYWebBrowserSourceWindowController::setup() {
    WindowController::setup();
    using Source = HYWebBrowserSource;
    const auto invert = [](Property<bool> Source::*flag) {
        return [flag](Source& source) { source.*flag = !(source.*flag)(); };
    };
    addSourceAction("websiteBackButtonClicked:", [](Source& source) { source.pageHost()->page()->goBack(); });
    addSourceAction("websiteForwardButtonClicked:", [](Source& source) { source.pageHost()->page()->goForward(); });
    addSourceAction("refreshWebsiteButtonClicked:", [](Source& source) { source.pageHost()->refreshWebsite(); });
    addSourceAction("toggleCropWebsizeButtonClicked:", invert(&Source::isWebsiteCroppingEnabled));
    addSourceAction("toggleWebsiteTransparencyButtonClicked:", invert(&Source::isWebsiteBackgroundTransparent));
    addSourceAction("toggleWebsiteMouseCursorRenderingButtonClicked:", invert(&Source::isWebsiteMouseRenderingEnabled));
    addSourceAction("showWindowSettings:", [this](Source& source) {
        popover_.present(make<HYWebBrowserWindowSettingsViewController>(refOf(&source), window()), settings_);
    });
}

Button* HYWebBrowserSourceWindowController::addButton(const QString& image, const QString& toolTip,
                                                      const QString& action) {
    auto* button = new Button(imageNamed(image), action);
    button->setObjectName(action);
    button->setToolTip(toolTip);
    toolbar_->addItem(button);
    return button;
}

Toolbar* HYWebBrowserSourceWindowController::makeToolbar() {
    toolbar_ = new Toolbar;
    back_ = addButton("Back", "Back", "websiteBackButtonClicked:");
    forward_ = addButton("Forward", "Forward", "websiteForwardButtonClicked:");
    addButton("IconReload", "Reload", "refreshWebsiteButtonClicked:");
    urlField_ = new HYObfuscatingTextField;
    urlField_->setObjectName("websiteSearchTextField");
    urlField_->onCommand = [this](TextField::Command command) {
        if (command != TextField::Command::Return && command != TextField::Command::Escape) return false;
        urlField_->clearFocus();
        const QString typed = urlField_->objectValue().toString();
        const bool isNew = urlField_->isModified(); // else it is where the page has gone by itself
        if (isNew) Reach::allow({WebPageHost::reachOf(typed)});
        if (const auto source = source_.lock()) {
            if (isNew) source->startWith(typed);
            source->pageHost()->reloadWithWebPageUrl(typed);
        }
        return true;
    };
    ToolbarItem* address = toolbar_->addItem(urlField_);
    address->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    address->layout()->setAlignment(urlField_, Qt::AlignVCenter);
    cropping_ = addButton("Crop", "Crop the page", "toggleCropWebsizeButtonClicked:");
    mouse_ = addButton("Pointer", "Show the mouse pointer", "toggleWebsiteMouseCursorRenderingButtonClicked:");
    transparency_ = addButton("Transparency", "Transparent background", "toggleWebsiteTransparencyButtonClicked:");
    settings_ = addButton("Gear", "Size and website data", "showWindowSettings:");
    return toolbar_;
}

QWidget* HYWebBrowserSourceWindowController::loadWindow() {
    auto* window = new Window;
    window->controller = weakOf(this);
    canvas_ = new HYWindowCaptureSourceCroppingCanvasView;
    canvas_->setDataSource(source_.lock());
    scrollArea_ = new QScrollArea;
    scrollArea_->setFrameShape(QFrame::NoFrame);
    scrollArea_->setWidget(canvas_);
    footer_ = make<HYCroppingFooterViewController>();
    footer_->representedObject = source_.lock();
    login_ = make<PageLoginViewController>(source_.lock()->pageHost());
    login_->view()->hide();
    question_ = make<PageQuestionViewController>(source_.lock()->pageHost());
    question_->view()->hide();

    auto* column = new QVBoxLayout(window);
    column->setSizeConstraint(QLayout::SetNoConstraint);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(makeToolbar());
    column->addWidget(login_->view());
    column->addWidget(scrollArea_, 1);
    column->addWidget(question_->view()); // below the page, which must not move away under a second click
    column->addWidget(footer_->view());
    return window;
}

void HYWebBrowserSourceWindowController::windowDidLoad() {
    const auto source = source_.lock();
    const auto follow = [this](const Ref<Object>& object, const QStringList& keys, auto update) {
        for (const QString& key : keys)
            observers_.push_back(object->observe(this, key, New | Initial, [this, update](const Change&) {
                dispatch_async_to_main_if_needed([self = refOf(this), update] { (self.get()->*update)(); });
            }));
    };
    using Self = HYWebBrowserSourceWindowController;
    follow(source,
           {"name", "isWebsiteCroppingEnabled", "isWebsiteMouseRenderingEnabled", "isWebsiteBackgroundTransparent"},
           &Self::loadWindowControllerStates);
    follow(source->pageHost(), {"canGoBack", "canGoForward"}, &Self::loadWindowControllerStates);
    follow(source->pageHost(), {"loginServer", "question"}, &Self::showWhatPageWants);
    follow(source, {"originalWebViewSize", "isWebsiteCroppingEnabled", "isWebsiteWindowResizable"},
           &Self::fitWindowToPage);
    observers_.push_back(source->pageHost()->address.observe(
        this, [this](const QString& address) { urlField_->setObjectValue(address); }, New | Initial));
}

void HYWebBrowserSourceWindowController::showWindow() {
    const auto source = source_.lock();
    if (!source) return;
    if (!isVisible()) {
        window();
        const auto host = source->pageHost();
        if (host->address().isEmpty()) {
            urlField_->setObjectValue(source->websiteURL());
            host->reloadURL();
        }
        host->page()->view()->setParent(canvas_);
        host->page()->view()->show();
        canvas_->markerLayer()->raise();
        host->onMouse = [weak = weakOf(this)](const QMouseEvent& event) {
            const auto self = weak.lock();
            return !self || self->letsPageHave(event);
        };
        browsing_ = source->followBrowsing();
        fitWindowToPage();
    }
    WindowController::showWindow();
}

void HYWebBrowserSourceWindowController::windowWillClose() {
    popover_.close();
    browsing_ = {};
    if (const auto source = source_.lock()) source->pageHost()->startOffScreenRendering();
}

void HYWebBrowserSourceWindowController::loadWindowControllerStates() {
    const auto source = source_.lock();
    if (!source) return;
    window()->setWindowTitle(source->name());
    back_->setEnabled(source->pageHost()->canGoBack);
    forward_->setEnabled(source->pageHost()->canGoForward);
    cropping_->setState(source->isWebsiteCroppingEnabled());
    mouse_->setState(source->isWebsiteMouseRenderingEnabled());
    transparency_->setState(source->isWebsiteBackgroundTransparent());
}

void HYWebBrowserSourceWindowController::showWhatPageWants() {
    const auto source = source_.lock();
    login_->view()->setVisible(source && !source->pageHost()->loginServer().isEmpty());
    question_->view()->setVisible(source && !source->pageHost()->question().isEmpty());
    fitWindowToPage();
}

int HYWebBrowserSourceWindowController::heightBesidePage() const {
    int height = std::max(toolbar_->sizeHint().height(), toolbar_->minimumHeight());
    if (canvas_->isCroppingEnabled()) height += footer_->view()->sizeHint().height();
    for (QWidget* bar : {login_->view(), question_->view()})
        if (!bar->isHidden()) height += bar->sizeHint().height();
    return height;
}

void HYWebBrowserSourceWindowController::fitWindowToPage() {
    const auto source = source_.lock();
    if (!source) return;
    canvas_->resize(source->originalWebViewSize());
    if (isFollowingWindow_) return;
    canvas_->setIsCroppingEnabled(source->isWebsiteCroppingEnabled());
    footer_->view()->setVisible(source->isWebsiteCroppingEnabled());

    const QSize least(leastWidth, heightBesidePage() + 1);
    const QSize whole = canvas_->size() + QSize(0, heightBesidePage());
    const QSize size = whole.boundedTo(window()->screen()->availableSize()).expandedTo(least);
    const bool isResizable = source->isWebsiteWindowResizable;
    answerExpected_.setRemainingTime(answerMilliseconds);
    window()->setMinimumSize(isResizable ? least : size);
    window()->setMaximumSize(isResizable ? QSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX) : size);
    window()->resize(size);
}

void HYWebBrowserSourceWindowController::windowDidResize() {
    const auto source = source_.lock();
    if (!source || !source->isWebsiteWindowResizable() || !answerExpected_.hasExpired()) return;
    std::optional<SourceUndoDisabled> undoDisabled; // the first step of a drag stands for all
    if (!dragGoesOn_.hasExpired()) undoDisabled.emplace(*source);
    dragGoesOn_.setRemainingTime(dragPauseMilliseconds);
    const QScopedValueRollback following(isFollowingWindow_, true);
    source->originalWebViewSize = window()->size() - QSize(0, heightBesidePage());
}

// While the crop frame is shown a drag moves that, and a click still reaches the page.
bool HYWebBrowserSourceWindowController::letsPageHave(const QMouseEvent& event) {
    if (!canvas_->isCroppingEnabled()) return true;
    QMouseEvent copy(event.type(), event.position(), event.globalPosition(), event.button(), event.buttons(),
                     event.modifiers());
    QApplication::sendEvent(canvas_, &copy);
    const bool isDrag = event.type() == QEvent::MouseMove && event.buttons();
    if (isDrag) canvas_->setFocus();
    return !isDrag;
}

} // namespace vela
