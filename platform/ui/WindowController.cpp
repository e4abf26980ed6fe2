#include "ui/WindowController.h"

#include "data/UserDefaults.h"
#include "data/Values.h"
#include "object/NotificationCenter.h"
#include "ui/Alert.h"

#include <QApplication>
#include <QCloseEvent>
#include <QScreen>
#include <QVBoxLayout>

namespace vela {

class WindowWatcher : public QObject {
public:
    WindowWatcher(QWidget* window, WindowController* controller) : QObject(window), controller_(weakOf(controller)) {
        window->installEventFilter(this);
    }
    bool eventFilter(QObject*, QEvent* event) override {
        auto controller = controller_.lock();
        if (!controller) return false;
        switch (event->type()) {
        case QEvent::Move:
        case QEvent::Resize:
            controller->saveFrame();
            return false;
        case QEvent::Close:
            if (!controller->windowShouldClose()) {
                event->ignore();
                return true;
            }
            controller->windowWillClose();
            NotificationCenter::shared().post(WindowWillCloseNotification, controller.get());
            return false;
        default:
            return false;
        }
    }

private:
    Weak<WindowController> controller_;
};

WindowController::WindowController() = default;

WindowController::~WindowController() {
    if (content_ && content_->isViewLoaded()) content_->view()->setParent(nullptr);
    deleteOnMain(window_);
}

QWidget* WindowController::loadWindow() {
    return new QWidget;
}

QWidget* WindowController::window() {
    if (window_) return window_;
    window_ = loadWindow();
    window_->setWindowFlag(Qt::Window);
    setWidget(window_);
    new WindowWatcher(window_, this);
    windowDidLoad();
    return window_;
}

void WindowController::showWindow() {
    QWidget* shown = window();
    if (!hasDisplay()) return;
    shown->show();
    shown->raise();
    shown->activateWindow();
}

bool WindowController::close() {
    return !window_ || window_->close();
}

void WindowController::setFrameAutosaveName(const QString& name) {
    autosaveName_.clear();
    restoreWindowFrame(window(), name);
    autosaveName_ = name;
}

void WindowController::saveFrame() {
    if (!autosaveName_.isEmpty() && isVisible()) saveWindowFrame(window_, autosaveName_);
}

void WindowController::setIdentifier(const QString& identifier) {
    window()->setObjectName(identifier);
}

void WindowController::setContentController(const Ref<ViewController>& controller) {
    QWidget* window = this->window();
    if (content_ && content_->isViewLoaded()) content_->view()->setParent(nullptr);
    content_ = controller;
    if (!controller) return;
    if (!window->layout()) {
        auto* layout = new QVBoxLayout(window);
        layout->setContentsMargins(0, 0, 0, 0);
    }
    window->layout()->addWidget(controller->view());
    controller->view()->show();
}

QList<QWidget*> windowsWithIdentifier(const QString& identifier) {
    QList<QWidget*> result;
    for (QWidget* window : QApplication::topLevelWidgets())
        if (window->objectName() == identifier) result.append(window);
    return result;
}

bool restoreWindowFrame(QWidget* window, const QString& name) {
    const auto frame = rectFromString(UserDefaults::standard().stringValue("NSWindow Frame " + name));
    if (!frame || frame->isEmpty()) return false;
    const QRect rect = frame->toRect();
    for (QScreen* screen : QApplication::screens()) {
        if (!screen->availableGeometry().intersects(rect)) continue;
        window->setGeometry(rect);
        return true;
    }
    return false;
}

void saveWindowFrame(const QWidget* window, const QString& name) {
    UserDefaults::standard().setValue("NSWindow Frame " + name, stringFromRect(window->geometry()));
}

} // namespace vela
