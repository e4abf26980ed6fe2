#pragma once

#include "app/base/uikit/controls/views/DragWatch.h"

#include <QIcon>
#include <QWidget>
#include <functional>

namespace vela {

// A pad that turns gestures into offsets, of which 1 is half its width or height. In all that it tells, y points up.
class HYXYControlView : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

    // Fills the pad.
    void setImage(const QIcon& image);

    std::function<void(QPointF)> mouseDownBlock;    // in points, from the bottom left
    std::function<void(QPointF)> mouseDraggedBlock; // from where the drag began, less a dead zone
    std::function<void(QPointF)> mouseClickedBlock; // without a drag; from the centre
    std::function<void()> mouseUpBlock;             // after a drag

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    QPointF placeOf(const QMouseEvent& event) const;
    void letGo();

    enum class State { Idle, Pressed, Dragging } state_ = State::Idle;
    QPointF mouseDownPoint_;
    double xScale_ = 100, yScale_ = 100;
    QIcon image_;
    DragWatch drag_{this, [this] { letGo(); }}; // else a camera might turn on and on
};

} // namespace vela
