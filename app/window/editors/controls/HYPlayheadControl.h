#pragma once

#include "app/base/uikit/controls/views/DragWatch.h"

#include <QColor>
#include <QWidget>
#include <functional>

namespace vela {

// A position within a duration, as a thin bar that the user drags. Times are seconds. Main thread.
class HYPlayheadControl : public QWidget {
    Q_OBJECT
public:
    explicit HYPlayheadControl(QWidget* parent = nullptr);

    void setDuration(double duration);
    double duration() const { return duration_; }
    // Passed over while the user drags.
    void setPlayheadPosition(double position);
    double playheadPosition() const { return position_; }
    bool playheadIsBeingDragged() const { return isBeingDragged_; }
    QRectF playheadRect() const;

    QColor playheadColor, frameColor, disabledColor;
    double playheadWidth = 1;

    // Each gets the position under the pointer, the first two before the bar moves there.
    std::function<void(double)> mouseDownHandler, mouseDraggedHandler, mouseUpHandler;

    QSize sizeHint() const override { return {100, 16}; }

Q_SIGNALS:
    // Right before `mouseUpHandler`.
    void released();

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    double positionAt(const QMouseEvent& event) const;
    void follow(const QMouseEvent& event, const std::function<void(double)>& handler);
    void letGo(double position);

    double duration_ = 20, position_ = 0;
    bool isBeingDragged_ = false;
    DragWatch drag_{this, [this] { letGo(position_); }};
};

} // namespace vela
