#pragma once

#include "app/base/uikit/controls/views/DragWatch.h"

#include <QColor>
#include <QWidget>
#include <functional>

namespace vela {

// A span of seconds as a bar, of which the user picks a part with two handles. The owner keeps the values in order.
class HYRangeControl : public QWidget {
public:
    enum class Operation { None, DragLowerHandle, DragUpperHandle };
    using QWidget::QWidget;

    void setDuration(double duration);
    void setRange(double lowerValue, double upperValue);
    double lowerValue() const { return lowerValue_; }
    double upperValue() const { return upperValue_; }
    // The handle that is held; also during the last handler.
    Operation operation() const { return operation_; }
    // Each gets the value of that handle.
    std::function<void(double)> mouseDownHandler, mouseDraggedHandler, mouseUpHandler;

    bool hasMultipleValues = false; // then neither selection nor handles are drawn
    double xInset = 10, yInset = 10, handleWidth = 12, tickMarkSeconds = 0;
    QColor selectionColor = grey(1, 0.12f), deselectionColor = grey(1, 0), handleColor = grey(1, 0.33f);
    QColor frameColor = grey(0.65f, 1), tickmarksColor = grey(0.65f, 0.33f);
    QColor handleFillColor = grey(0, 0), handleStrokeColor = grey(1, 1);

    QRectF layoutBounds() const;
    QRectF rangeRect() const;
    virtual QRectF lowerHandleRect() const;
    virtual QRectF upperHandleRect() const;

protected:
    virtual void drawHandles(QPainter& painter) const;
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    static QColor grey(float white, float alpha) { return QColor::fromRgbF(white, white, white, alpha); }
    void drawTickmarks(QPainter& painter) const;
    void letGo();
    double heldValue() const { return operation_ == Operation::DragLowerHandle ? lowerValue_ : upperValue_; }

    double duration_ = 0, lowerValue_ = 0, upperValue_ = 0;
    Operation operation_ = Operation::None;
    double mouseDownX_ = 0, mouseDownValue_ = 0;
    DragWatch drag_{this, [this] { letGo(); }};
};

} // namespace vela
