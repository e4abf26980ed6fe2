#include "app/window/previews/HYPreviewPanel.h"

#include "app/core/show/Show.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/windows/AspectLock.h"

#include <QGuiApplication>
#include <QKeyEvent>
#include <QScreen>
#include <QVBoxLayout>
#include <QWindow>
#include <cmath>

namespace vela {

// Hears what happens to the window, to its counterpart in the window system, and to the content.
class HYPreviewPanel::Watcher : public QObject {
public:
    Watcher(QWidget* window, HYPreviewPanel* panel) : QObject(window), panel_(weakOf(panel)) {}

    bool eventFilter(QObject* receiver, QEvent* event) override {
        if (const auto panel = panel_.lock()) panel->handle(receiver, event);
        if (receiver == parent() && event->type() == QEvent::Show)
            static_cast<QWidget*>(receiver)->windowHandle()->installEventFilter(this);
        return false;
    }

private:
    const Weak<HYPreviewPanel> panel_;
};

HYPreviewPanel::HYPreviewPanel(const Ref<Show>& show, QWidget* contentView) : show_(show), contentView_(contentView) {}

void HYPreviewPanel::setup() {
    WindowController::setup();
    const auto checkedWhen = [this](bool (HYPreviewPanel::*isOn)()) {
        return [this, isOn](MenuItem& item) {
            item.setState((this->*isOn)());
            return true;
        };
    };
    addAction("performScale:", [this](const ActionSender& sender) { performScale(sender.tag); });
    addAction(
        "floatWindow:", [this](const ActionSender&) { floatWindow(); }, checkedWhen(&HYPreviewPanel::isFloating));
    addAction(
        "hideTitleBar:", [this](const ActionSender&) { hideTitleBar(); }, checkedWhen(&HYPreviewPanel::isBorderless));
    addAction("actionButtonPressed:", [this](const ActionSender&) { popUpResizeMenu(); });
    window(); // which owns the content
}

QWidget* HYPreviewPanel::loadWindow() {
    QWidget* window = WindowController::loadWindow();
    auto* layout = new QVBoxLayout(window);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(contentView_);
    contentView_->setMinimumSize(160, 90);
    contentView_->setFocus();

    resizeMenu_ = new Menu({}, window);
    const std::pair<const char*, Scale> scales[] = {
        {"50%", HalfSize}, {"100%", ActualSize}, {"200%", DoubleSize}, {"Fit to Screen", FitScreen}};
    for (const auto& [title, tag] : scales) resizeMenu_->addItem(title, "performScale:")->tag = tag;
    resizeMenu_->addSeparator();
    resizeMenu_->addItem("Float on Top", "floatWindow:");
    resizeMenu_->addItem("Hide Title Bar", "hideTitleBar:");
    for (MenuItem* item : resizeMenu_->items()) item->setTarget(this);

    // The title bar is the window manager's, so the button lies on the picture, and only while the pointer is there.
    actionButton_ = new Button(imageNamed("Gear"), {}, window);
    actionButton_->setAction("actionButtonPressed:", this);
    actionButton_->setBordered(false);
    actionButton_->setFocusPolicy(Qt::NoFocus);
    actionButton_->setToolTip("Size and look of this window");
    actionButton_->setFixedSize(16, 16);
    actionButton_->hide();

    aspectLock_ = new AspectLock(window);
    auto* watcher = new Watcher(window, this);
    window->installEventFilter(watcher);
    contentView_->installEventFilter(watcher);
    return window;
}

void HYPreviewPanel::handle(QObject* receiver, QEvent* event) {
    const QEvent::Type type = event->type();
    if (receiver->isWindowType()) {
        if (type == QEvent::Expose) setExposed(static_cast<QWindow*>(receiver)->isExposed());
    } else if (receiver == contentView_) {
        if (type != QEvent::Resize && type != QEvent::Move) return;
        actionButton_->move(contentView_->geometry().topRight() + QPoint(-20, 5));
        if (didResize) didResize();
    } else if (type == QEvent::Hide) {
        setExposed(false);
    } else if (type == QEvent::Enter || type == QEvent::Leave) {
        actionButton_->setVisible(type == QEvent::Enter && !window()->isFullScreen());
    } else if (type == QEvent::ContextMenu) {
        popUpResizeMenu();
    } else if (type == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape) {
        if (window()->isFullScreen()) toggleFullScreen();
    } else if (type == QEvent::WindowStateChange && window()->isMaximized() && !window()->isFullScreen()) {
        const bool fitsScreen = QGuiApplication::queryKeyboardModifiers() & Qt::ControlModifier;
        Queue::main().async([weak = weakOf(this), fitsScreen] {
            if (const auto self = weak.lock(); self && self->window()->isMaximized()) self->zoom(fitsScreen);
        });
    }
}

void HYPreviewPanel::setExposed(bool isExposed) {
    if (std::exchange(isExposed_, isExposed) != isExposed && didChangeOcclusion) didChangeOcclusion(isExposed);
}

void HYPreviewPanel::windowWillClose() {
    setExposed(false);
    if (willClose) willClose();
}

void HYPreviewPanel::popUpResizeMenu() {
    const auto self = refOf(this); // the show may close while the menu is open
    resizeMenu_->popUp(contentView_);
}

// ---- Its looks

bool HYPreviewPanel::isFloating() {
    return window()->windowFlags().testFlag(Qt::WindowStaysOnTopHint);
}

void HYPreviewPanel::floatWindow() {
    toggleFlag(Qt::WindowStaysOnTopHint);
}

bool HYPreviewPanel::isBorderless() {
    return window()->windowFlags().testFlag(Qt::FramelessWindowHint);
}

void HYPreviewPanel::hideTitleBar() {
    toggleFlag(Qt::FramelessWindowHint);
}

// The toolkit hides a window whose flags change.
void HYPreviewPanel::toggleFlag(Qt::WindowType flag) {
    const bool wasVisible = isVisible();
    const Qt::WindowStates large = window()->windowState() & (Qt::WindowFullScreen | Qt::WindowMaximized);
    const QRect place = large ? window()->normalGeometry() : window()->geometry();
    window()->setWindowFlag(flag, !window()->windowFlags().testFlag(flag));
    if (wasVisible) {
        if (large) window()->setWindowState(Qt::WindowNoState);
        window()->setGeometry(place);
        window()->show();
        if (large) window()->setWindowState(large); // only now, or it has no smaller size to return to
    }
    if (didChangeState) didChangeState();
}

void HYPreviewPanel::toggleFullScreen() {
    window()->setWindowState(window()->windowState() ^ Qt::WindowFullScreen);
}

// ---- Its size

void HYPreviewPanel::setScaleFactor(double scale) {
    if (const auto show = show_.lock()) window()->resize(show->videoSize() * scale);
}

void HYPreviewPanel::setContentAspectRatio(QSize aspect) {
    aspectLock_->setAspect(aspect);
}

void HYPreviewPanel::performScale(int tag) {
    const auto show = show_.lock();
    if (!show) return;
    window()->setWindowState(window()->windowState() & ~(Qt::WindowFullScreen | Qt::WindowMaximized));
    if (tag == FitScreen) {
        const QMargins frame = window()->windowHandle() ? window()->windowHandle()->frameMargins() : QMargins();
        const QRect room = window()->screen()->availableGeometry() - frame;
        return window()->setGeometry(fitWithinFrame(room, show->videoSize()).toRect());
    }
    // Large pictures count in pixels of the screen.
    const double deviceFactor = show->videoSize().width() >= 720 ? window()->devicePixelRatioF() : 1;
    setScaleFactor((tag == HalfSize ? 0.5 : tag == DoubleSize ? 2 : 1) / deviceFactor);
}

void HYPreviewPanel::zoom(bool fitsScreen) {
    const auto show = show_.lock();
    if (!show) return;
    if (fitsScreen) return performScale(FitScreen);
    const QRect before = window()->normalGeometry(), actual(before.topLeft(), show->videoSize());
    window()->setWindowState(window()->windowState() & ~Qt::WindowMaximized);
    window()->setGeometry(before == actual && unzoomedFrame_.isValid() ? unzoomedFrame_ : actual);
    unzoomedFrame_ = before;
}

QRectF HYPreviewPanel::fitWithinFrame(const QRectF& frame, QSizeF aspect) {
    const QSizeF size = aspect.scaled(frame.size(), Qt::KeepAspectRatio), room = frame.size() - size;
    return {frame.topLeft() + QPointF(std::floor(room.width() / 2), std::floor(room.height() / 2)), size};
}

} // namespace vela
