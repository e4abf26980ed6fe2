#pragma once

#include <QBasicTimer>
#include <QObject>
#include <functional>

class QWidget;

namespace vela {

// Ends what a press of the left button has begun in a control, also when the control never gets the release: a menu or
// question that has opened meanwhile takes it, and nobody has it once the control is hidden. A member of that control.
class DragWatch : public QObject {
public:
    // `end` runs once the button is up or the control is hidden, perhaps after the control has ended the drag itself.
    DragWatch(QWidget* control, std::function<void()> end);

protected:
    bool eventFilter(QObject* control, QEvent* event) override;
    void timerEvent(QTimerEvent*) override;

private:
    const std::function<void()> end_;
    QBasicTimer watch_; // over the button
};

} // namespace vela
