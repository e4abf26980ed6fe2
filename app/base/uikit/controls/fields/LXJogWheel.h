#pragma once

#include "app/base/uikit/controls/views/DragWatch.h"

#include <QTimer>
#include <QWidget>
#include <limits>

namespace vela {

class TextField;

// Changes a number by motion: a step for each point that it is dragged or scrolled sideways, and for a click at either
// end. Shift makes steps a tenth as large, Ctrl or Alt ten times. Bind "value". It never takes the keyboard: that stays
// in the field beside it.
class LXJogWheel : public QWidget {
    Q_OBJECT
public:
    explicit LXJogWheel(QWidget* parent = nullptr);

    // Moved into the limits.
    void setDoubleValue(double value);
    double doubleValue() const { return value_; }

    // What one turn adds, which is 360 steps.
    void setFullRotationScale(double scale);
    double fullRotationScale() const { return fullRotationScale_; }
    void setNumberOfTickMarks(int number);
    int numberOfTickMarks() const { return numberOfTickMarks_; }
    // Up and Down in the field beside the wheel turn it by a step. After the field's own `onCommand` is set.
    void takeArrowKeysOf(TextField* field);

    // New limits leave the value as it is.
    double minValue = std::numeric_limits<double>::lowest(), maxValue = std::numeric_limits<double>::max();
    // What a double click in the middle sets.
    double doubleClickValue = 0;

    QSize sizeHint() const override { return {120, 24}; }
    QSize minimumSizeHint() const override { return {48, 24}; }

Q_SIGNALS:
    // The user has turned it.
    void turned(double value);
    // Around each press.
    void mouseDown();
    void mouseUp();

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    enum class Area { None, Minus, Middle, Plus };
    Area areaAt(const QPointF& place) const;
    double step(Qt::KeyboardModifiers modifiers) const;
    void turnTo(double value);
    void setCapturesMouse(bool captures);
    void letGo();

    double value_ = 0, fullRotationScale_ = 360;
    int numberOfTickMarks_ = 22;
    // Of the press that goes on.
    Area pressedArea_ = Area::None;
    double lastX_ = 0;
    bool isCapturingMouse_ = false, wasDragged_ = false, isDoubleClick_ = false;
    DragWatch drag_{this, [this] { letGo(); }};
    // Scrolling is collected for a moment.
    double scrolled_ = 0;
    QTimer scrollTimer_;
};

} // namespace vela
