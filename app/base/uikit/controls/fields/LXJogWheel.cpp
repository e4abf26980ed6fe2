#include "app/base/uikit/controls/fields/LXJogWheel.h"

#include "platform/ui/Binding.h"
#include "platform/ui/Cursors.h"
#include "platform/ui/Images.h"
#include "platform/ui/TextField.h"

#include <QGuiApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <cmath>
#include <numbers>

namespace vela {

namespace {

const bool isBindable = [] {
    addBindableAspect(LXJogWheel::staticMetaObject, "value",
                      {[](QWidget* wheel, const QVariant& value) {
                           static_cast<LXJogWheel*>(wheel)->setDoubleValue(value.toDouble());
                       },
                       [](QWidget* wheel) { return QVariant(static_cast<LXJogWheel*>(wheel)->doubleValue()); },
                       [](QWidget* wheel, bool, std::function<void()> changed) {
                           return QObject::connect(static_cast<LXJogWheel*>(wheel), &LXJogWheel::turned, wheel,
                                                   std::move(changed));
                       }});
    return true;
}();

} // namespace

LXJogWheel::LXJogWheel(QWidget* parent) : QWidget(parent) {
    setMouseTracking(true);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    scrollTimer_.setSingleShot(true);
    scrollTimer_.setInterval(50);
    connect(&scrollTimer_, &QTimer::timeout, this, [this] { turnTo(value_ + std::exchange(scrolled_, 0)); });
}

void LXJogWheel::setDoubleValue(double value) {
    value = std::min(std::max(value, minValue), maxValue);
    if (!std::isnan(value) && std::exchange(value_, value) != value) update();
}

void LXJogWheel::setFullRotationScale(double scale) {
    if (std::exchange(fullRotationScale_, scale) != scale) update();
}

void LXJogWheel::setNumberOfTickMarks(int number) {
    if (std::exchange(numberOfTickMarks_, number) != number) update();
}

void LXJogWheel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QRectF drum = QRectF(rect()).adjusted(0, 3, 0, -3);
    drawImage(painter, drum, imageNamed(isCapturingMouse_ ? "JogWheelBackgroundActive" : "JogWheelBackgroundNormal"),
              isEnabled() ? 1 : 0.5);

    constexpr double turn = 2 * std::numbers::pi;
    const double radius = width() / 2.0 - std::trunc(width() * 6 / 71.0);
    for (int tick = 0; tick < numberOfTickMarks_; ++tick) {
        const double angle = turn * (value_ / fullRotationScale_ + double(tick) / numberOfTickMarks_);
        const double facing = std::cos(angle);
        if (!(facing > 0)) continue;
        double x = std::sin(angle) * radius + width() / 2.0;
        if (facing > 0.95) x = std::round(x + 0.5) - 0.5;
        const float white = float(facing * (isCapturingMouse_ ? 0.21 : 0.18));
        painter.setPen(QPen(QColor::fromRgbF(white, white, white, float(facing * 0.33 + 0.5)), 1));
        painter.drawLine(QLineF(x, drum.top() + 4, x, drum.bottom() - 4));
    }
}

LXJogWheel::Area LXJogWheel::areaAt(const QPointF& place) const {
    if (!QRectF(rect()).contains(place)) return Area::None;
    const double quarter = width() / 4.0;
    return place.x() < quarter ? Area::Minus : place.x() < 3 * quarter ? Area::Middle : Area::Plus;
}

double LXJogWheel::step(Qt::KeyboardModifiers modifiers) const {
    const double factor = modifiers & Qt::ShiftModifier                         ? 0.1
                          : modifiers & (Qt::ControlModifier | Qt::AltModifier) ? 10
                                                                                : 1;
    return fullRotationScale_ / 360 * factor;
}

void LXJogWheel::takeArrowKeysOf(TextField* field) {
    setFocusProxy(field); // which keeps the keyboard while the wheel is turned
    field->onCommand = [wheel = QPointer(this), field, before = field->onCommand](TextField::Command command) {
        const bool isUp = command == TextField::Command::Up;
        if (!wheel || (!isUp && command != TextField::Command::Down)) return before && before(command);
        field->commit(); // the step begins at what was typed
        wheel->turnTo(wheel->value_ + (isUp ? 1 : -1) * wheel->step(QGuiApplication::keyboardModifiers()));
        return true;
    };
}

void LXJogWheel::turnTo(double value) {
    setDoubleValue(value);
    Q_EMIT turned(value_);
}

void LXJogWheel::setCapturesMouse(bool captures) {
    if (std::exchange(isCapturingMouse_, captures) == captures) return;
    setCursor(cursorWithName(captures ? "closedHand" : "openHand"));
    update();
}

void LXJogWheel::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return event->ignore();
    pressedArea_ = areaAt(event->position());
    if (pressedArea_ == Area::None) return;
    lastX_ = event->position().x();
    wasDragged_ = false;
    isDoubleClick_ = event->type() == QEvent::MouseButtonDblClick;
    Q_EMIT mouseDown();
    setCapturesMouse(pressedArea_ == Area::Middle);
}

void LXJogWheel::letGo() {
    if (std::exchange(pressedArea_, Area::None) == Area::None) return;
    Q_EMIT mouseUp();
    setCapturesMouse(false);
}

void LXJogWheel::mouseMoveEvent(QMouseEvent* event) {
    if (pressedArea_ == Area::None) {
        const Area area = areaAt(event->position());
        return setCursor(cursorWithName(area == Area::Minus ? "minus" : area == Area::Plus ? "plus" : "openHand"));
    }
    const double x = event->position().x(), moved = x - std::exchange(lastX_, x);
    if (moved == 0) return;
    wasDragged_ = true;
    setCapturesMouse(true);
    turnTo(value_ + moved * step(event->modifiers()));
}

void LXJogWheel::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton || pressedArea_ == Area::None) return;
    const Area area = pressedArea_;
    letGo();
    if (wasDragged_) return;
    if (area != Area::Middle)
        turnTo(value_ + (area == Area::Plus ? 1 : -1) * step(event->modifiers()));
    else if (isDoubleClick_)
        turnTo(doubleClickValue);
}

void LXJogWheel::wheelEvent(QWheelEvent* event) {
    const QPointF delta = event->pixelDelta().isNull()
                              ? QPointF(event->angleDelta()) / QWheelEvent::DefaultDeltasPerStep
                              : QPointF(event->pixelDelta());
    if (std::abs(delta.x()) <= std::abs(delta.y()) || areaAt(event->position()) != Area::Middle) return event->ignore();
    scrolled_ += delta.x() * step(event->modifiers());
    if (!scrollTimer_.isActive()) scrollTimer_.start();
}

} // namespace vela
