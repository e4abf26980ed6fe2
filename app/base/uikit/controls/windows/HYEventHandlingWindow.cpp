#include "app/base/uikit/controls/windows/HYEventHandlingWindow.h"

#include "platform/object/NotificationCenter.h"

#include <QKeyEvent>

namespace vela {

namespace {

class Window : public QWidget {
public:
    explicit Window(HYEventHandlingWindow* controller) : controller_(weakOf(controller)) {}

protected:
    void keyPressEvent(QKeyEvent* event) override {
        auto controller = controller_.lock();
        if (event->key() != Qt::Key_Escape || !controller) return QWidget::keyPressEvent(event);
        NotificationCenter::shared().post(HYEventHandlingWindowReceivedESCKeyEventNotification, controller.get());
    }

private:
    const Weak<HYEventHandlingWindow> controller_;
};

} // namespace

QWidget* HYEventHandlingWindow::loadWindow() {
    return new Window(this);
}

} // namespace vela
