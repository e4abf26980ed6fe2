#include "app/window/mixer/HYAudioControl.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "platform/threads/HYDisplayLink.h"
#include "platform/threads/HostClock.h"
#include "platform/ui/Binding.h"
#include "platform/ui/Images.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <QToolTip>
#include <QWindow>
#include <array>
#include <cmath>

namespace vela {

namespace {

constexpr double PeakHold = 1;       // seconds
constexpr double LeastPeak = 0.15;   // a lower one has no dot
constexpr double TallestLinear = 17; // of a horizontal control
constexpr double Sweep = 300;        // of the knob, in degrees
constexpr double OverloadMark = 6, NarrowestScale = 80;

HYAudioControl& control(QWidget* widget) {
    return *static_cast<HYAudioControl*>(widget);
}

const bool bindable = [] {
    addBindableAspect(HYAudioControl::staticMetaObject, QStringLiteral("value"),
                      {[](QWidget* widget, const QVariant& value) { control(widget).setValue(value.toDouble()); },
                       [](QWidget* widget) { return QVariant(control(widget).value()); },
                       [](QWidget* widget, bool, std::function<void()> changed) {
                           return QObject::connect(&control(widget), &HYAudioControl::valueChanged, widget, changed);
                       }});
    addBindableAspect(
        HYAudioControl::staticMetaObject, QStringLiteral("muted"),
        {[](QWidget* widget, const QVariant& value) { control(widget).setMuted(value.toBool()); }, {}, {}});
    return true;
}();

} // namespace

// The part of the control that other threads see.
struct HYAudioControl::Inlet : std::enable_shared_from_this<Inlet> {
    // The main thread only hears of what it has to draw.
    void accept(const HYAudioMeterValues& values) {
        double levels[2];
        bool isNews = isMoving;
        for (int channel : {0, 1}) {
            levels[channel] = HYAudioMeterValuesGetNormalizedLevel(values, channel);
            isNews |= levels[channel] != shownLevels[channel];
        }
        if (!isNews || isPending.exchange(true)) return;
        Queue::main().async([self = shared_from_this(), levels = std::to_array(levels)] {
            self->isPending = false;
            HYAudioControl* shown = self->control;
            const QWindow* window = shown && shown->isVisible() ? shown->window()->windowHandle() : nullptr;
            if (!window || !window->isExposed()) return;
            for (int channel : {0, 1}) {
                shown->updateChannelLevel(channel, levels[channel]);
                self->shownLevels[channel] = levels[channel];
            }
            self->isMoving = std::max(shown->channels_[0].peak, shown->channels_[1].peak) > 0; // its dot fades
        });
    }

    std::atomic<bool> isPending = false, isMoving = false;
    std::atomic<double> shownLevels[2] = {0, 0};
    HYAudioControl* control = nullptr; // main thread; null when it has gone
};

HYAudioControl::HYAudioControl(Style style, QWidget* parent)
    : QWidget(parent), style_(style), inlet_(std::make_shared<Inlet>()) {
    inlet_->control = this;
    setFocusPolicy(Qt::TabFocus);
}

HYAudioControl* HYAudioControl::meter(QWidget* parent) {
    auto* meter = new HYAudioControl(Linear, parent);
    meter->setKnobEnabled(false);
    meter->setDrawBackground(false);
    return meter;
}

HYAudioControl::~HYAudioControl() {
    inlet_->control = nullptr;
}

QSize HYAudioControl::sizeHint() const {
    return style_ == Circular ? QSize(28, 28) : QSize(120, TallestLinear);
}

// ---- Levels

void HYAudioControl::updateAudioLevels(const HYAudioMeterValues& values) {
    inlet_->accept(values);
}

void HYAudioControl::setLevelSource(std::function<HYAudioMeterValues()> levels) {
    levelSource_ = std::move(levels);
    inlet_->control = nullptr; // a level of the source before may be on its way, and nothing would take it back
    inlet_ = std::make_shared<Inlet>();
    inlet_->control = this;
    channels_[0] = channels_[1] = {};
    update();
    followLevelSource(isVisible());
}

void HYAudioControl::followLevelSource(bool isShown) {
    displayLink_.reset();
    if (!isShown || !levelSource_) return;
    displayLink_ = HYDisplayLink::sharedDisplayLink().addClient(
        true, [inlet = inlet_, levels = levelSource_] { inlet->accept(levels()); });
}

void HYAudioControl::showEvent(QShowEvent*) {
    followLevelSource(true);
}

void HYAudioControl::hideEvent(QHideEvent*) {
    followLevelSource(false);
}

void HYAudioControl::updateChannelLevel(int channel, double level) {
    Channel& shown = channels_[channel != 0];
    const bool isNews = level > 1 && !std::exchange(shown.wasOverloaded, true);
    level = level > 0 ? std::min(level, 1.0) : 0;
    const bool hadDot = style_ == Linear && shown.peak >= LeastPeak; // which fades, also in silence
    const double now = hostSeconds();
    if (shown.peakResetTime < now) shown.peak = 0;
    if (level > shown.level && level >= shown.peak) {
        shown.peak = level;
        shown.peakResetTime = now + PeakHold;
    }
    if (std::exchange(shown.level, level) != level || hadDot || isNews) update();
}

// ---- Looks

void HYAudioControl::setMuted(bool muted) {
    isMuted_ = muted;
    update();
}

void HYAudioControl::setMutedColor(const QColor& color) {
    mutedColor_ = color;
    update();
}

void HYAudioControl::setKnobEnabled(bool enabled) {
    isKnobEnabled_ = enabled;
    setFocusPolicy(enabled ? Qt::TabFocus : Qt::NoFocus);
    update();
}

void HYAudioControl::setDrawBackground(bool draws) {
    drawBackground_ = draws;
    update();
}

void HYAudioControl::setHideExterior(bool hides) {
    hideExterior_ = hides;
    update();
}

void HYAudioControl::setDrawDBTicks(bool draws) {
    drawDBTicks_ = draws;
    update();
}

// ---- The fader

void HYAudioControl::setValue(double value) {
    value_ = value > 0 ? std::min(value, maxValue_) : 0;
    setAccessibleDescription(volumeText());
    update();
}

void HYAudioControl::setMaxValue(double maxValue) {
    if (maxValue > 0) maxValue_ = maxValue;
    setValue(value_);
}

void HYAudioControl::changeValue(double value) {
    const double before = value_;
    setValue(value);
    if (value_ != before) Q_EMIT valueChanged(value_);
    showVolume();
}

QString HYAudioControl::volumeText() const {
    const double volume = volumeAtValue_ ? volumeAtValue_(value_) : value_;
    return volume > 0 ? QString::number(20 * std::log10(volume), 'f', 1) + " dB" : QStringLiteral("-∞ dB");
}

void HYAudioControl::showVolume() {
    QToolTip::showText(mapToGlobal(knobRect().topLeft().toPoint() - QPoint(0, 40)), volumeText(), this);
}

void HYAudioControl::mousePressEvent(QMouseEvent* event) {
    for (Channel& channel : channels_) channel.wasOverloaded = false;
    update();
    if (!isKnobEnabled_ || event->button() != Qt::LeftButton) return event->ignore();
    isTracking_ = true;
    undoHold_.emplace();
    lastPlace_ = event->position();
    // Taking hold of the knob beside its middle must not change what is heard.
    const QPointF offset = knobRect().contains(lastPlace_) ? lastPlace_ - knobRect().center() : QPointF();
    grip_ = isVertical() ? offset.y() : offset.x();
    showVolume();
    Q_EMIT trackingStarted();
    if (!knobRect().contains(lastPlace_)) mouseMoveEvent(event);
}

void HYAudioControl::mouseMoveEvent(QMouseEvent* event) {
    if (!isTracking_) return event->ignore();
    const QPointF place = event->position(), way = place - std::exchange(lastPlace_, place);
    if (style_ == Circular) return changeValue(value_ + (way.x() - way.y()) * 0.005 * maxValue_);
    const double knob = knobRect().width();
    const double along = isVertical() ? height() - (place.y() - grip_) : place.x() - grip_;
    changeValue((along - knob / 2) / std::max(1.0, std::max(width(), height()) - knob) * maxValue_);
}

void HYAudioControl::mouseReleaseEvent(QMouseEvent* event) {
    if (!isTracking_) return event->ignore();
    if (event->button() == Qt::LeftButton) stopTracking();
}

void HYAudioControl::stopTracking() {
    if (!std::exchange(isTracking_, false)) return;
    QToolTip::hideText();
    update();
    Q_EMIT trackingStopped();
    undoHold_.reset();
}

void HYAudioControl::keyPressEvent(QKeyEvent* event) {
    const int key = event->key();
    const int direction = (key == Qt::Key_Right || key == Qt::Key_Up) - (key == Qt::Key_Left || key == Qt::Key_Down);
    if (!direction || !isKnobEnabled_) return QWidget::keyPressEvent(event);
    changeValue(value_ + direction * 0.02 * maxValue_);
}

// ---- Drawing

const QList<HYAudioControl::Tick>& HYAudioControl::decibelTicksArray() {
    static const QList<Tick> ticks = [] {
        QList<Tick> ticks;
        for (int decibels : {0, -10, -20, -24, -30, -40, -60, -199}) {
            HYAudioMeterValues values;
            values.filteredPeak.heard[0] = float(decibels);
            const bool isBright = decibels == 0 || decibels == -24 || decibels == -199;
            ticks.append({decibels, QColor::fromRgbF(1, 1, 1, isBright ? 1 : 0.6f), 0, QString::number(decibels),
                          HYAudioMeterValuesGetNormalizedLevel(values, 0)});
        }
        ticks.first().label = QStringLiteral("0dB");
        ticks.first().tickOffset = 3;
        ticks.last().label = QStringLiteral("-∞");
        ticks.last().tickOffset = -3;
        return ticks;
    }();
    return ticks;
}

QRectF HYAudioControl::canvas() const {
    if (style_ == Linear && isVertical()) return rect();
    const double side = std::min(width(), height());
    const QSizeF size = style_ == Circular ? QSizeF(side, side) : QSizeF(width(), std::min(side, TallestLinear));
    return {QPointF(std::floor((width() - size.width()) / 2), std::floor((height() - size.height()) / 2)), size};
}

QRectF HYAudioControl::barRect(int channel) const {
    const QRectF frame = canvas();
    const double inset = isKnobEnabled_ ? 7 : 3, half = frame.height() / 2;
    if (isVertical()) return {frame.x() + 2 + 10 * channel, frame.y() + inset, 6, frame.height() - 2 * inset};
    return QRectF(frame.x(), frame.y() + (channel ? half - 1 : 1), frame.width(), half).adjusted(inset, 2, -inset, -2);
}

QRectF HYAudioControl::knobRect() const {
    const QRectF frame = canvas();
    if (style_ == Circular) return frame;
    const double part = value_ / maxValue_, side = isVertical() ? std::min(20.0, frame.width()) : frame.height();
    if (isVertical()) return {frame.x(), frame.y() + (1 - part) * (frame.height() - side), side, side};
    return {frame.x() + part * (frame.width() - side), frame.y(), side, side};
}

QColor HYAudioControl::backgroundColor() const {
    const HYTheme& theme = themeFor(this);
    if (hideExterior_) return Qt::transparent;
    if (isVertical()) return theme.translucentBackgroundColor;
    return isMuted_ && mutedColor_.isValid() ? mutedColor_ : theme.backgroundColorForState(false, false, false);
}

void HYAudioControl::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    style_ == Circular ? drawCircular(painter) : drawLinear(painter);
    if (!hasFocus()) return;
    painter.setPen(QPen(palette().color(QPalette::Highlight).lighter(150), 2));
    painter.setBrush(Qt::NoBrush);
    painter.drawEllipse(knobRect().adjusted(1, 1, -1, -1));
}

void HYAudioControl::drawLinear(QPainter& painter) const {
    if (drawBackground_) {
        const double radius = isKnobEnabled_ ? std::min(canvas().width(), canvas().height()) / 2 : 0;
        painter.setBrush(backgroundColor());
        painter.drawRoundedRect(canvas(), radius, radius);
    }
    for (int channel : {0, 1}) drawBar(painter, channel);
    if (!isVertical()) drawScale(painter);
    if (drawDBTicks_ && isVertical()) drawTicks(painter);
    if (isKnobEnabled_ && isEnabled()) drawFaderKnob(painter);
    // Over the knob, which hides the bars' end at full volume.
    for (int channel : {0, 1}) drawOverload(painter, channel);
}

void HYAudioControl::drawFaderKnob(QPainter& painter) const {
    drawImage(painter, knobRect().adjusted(1, 1, -1, -1), imageNamed(QStringLiteral("AudioSliderThumb")),
              isTracking_ ? 0.75 : 0.5);
    painter.setPen(themeFor(this).foregroundColor);
    painter.setBrush(Qt::NoBrush);
    painter.drawEllipse(knobRect().adjusted(2, 2, -2, -2));
}

void HYAudioControl::drawBar(QPainter& painter, int channel) const {
    const HYTheme& theme = themeFor(this);
    const Channel& shown = channels_[channel];
    const QRectF bar = barRect(channel);
    const double thickness = isVertical() ? bar.width() : bar.height(), radius = thickness / 2;
    const QLineF scale = isVertical() ? QLineF(bar.bottomLeft(), bar.topLeft()) : QLineF(bar.topLeft(), bar.topRight());
    const QPointF across = isVertical() ? QPointF(thickness, 0) : QPointF(0, thickness);
    painter.setBrush(theme.backgroundColorForState(false, false, true));
    painter.drawRoundedRect(bar, radius, radius);

    if (isMuted_) {
        painter.setBrush((mutedColor_.isValid() ? mutedColor_ : theme.muteColor()).darker(125));
    } else {
        QLinearGradient gradient(scale.p1(), scale.p2());
        QGradientStops stops = theme.audioLevelGradient;
        stops[1].first += 1e-6; // the colour jumps here
        gradient.setStops(stops);
        painter.setBrush(gradient);
    }
    if (shown.peak >= LeastPeak) {
        if (!isMuted_) painter.setOpacity(0.85 * std::clamp(3 * (shown.peakResetTime - hostSeconds()), 0.0, 1.0));
        painter.drawEllipse(scale.pointAt(shown.peak) + across / 2, radius, radius);
        painter.setOpacity(1);
    }
    if (shown.level > 0)
        painter.drawRoundedRect(QRectF(scale.p1(), scale.pointAt(shown.level) + across).normalized(), radius, radius);
}

void HYAudioControl::drawOverload(QPainter& painter, int channel) const {
    if (!channels_[channel].wasOverloaded) return;
    QRectF mark = barRect(channel);
    if (isVertical())
        mark.setHeight(OverloadMark);
    else
        mark.setLeft(mark.right() - OverloadMark);
    painter.setPen(Qt::NoPen);
    painter.setBrush(themeFor(this).audioLevelGradient.last().second);
    painter.drawRoundedRect(mark, 1, 1);
}

// A fine line for every 10 dB or so.
void HYAudioControl::drawScale(QPainter& painter) const {
    const QRectF bars = barRect(0).united(barRect(1));
    if (bars.width() < NarrowestScale) return;
    painter.setPen(QColor(255, 255, 255, 70));
    for (const Tick& tick : decibelTicksArray()) {
        const double x = std::floor(bars.left() + tick.yPosition * bars.width()) + 0.5;
        if (x > bars.left() + 1) painter.drawLine(QLineF(x, bars.top(), x, bars.bottom()));
    }
    painter.setPen(Qt::NoPen);
}

void HYAudioControl::drawTicks(QPainter& painter) const {
    QFont small = font();
    small.setPixelSize(8);
    painter.setFont(small);
    const QRectF bars = barRect(0).united(barRect(1));
    for (const Tick& tick : decibelTicksArray()) {
        const double y = std::floor(tick.tickOffset + bars.bottom() - tick.yPosition * bars.height()) + 0.5;
        painter.setPen(tick.color);
        painter.drawLine(QLineF(bars.left(), y, bars.right(), y));
        painter.drawText(QRectF(bars.right() + 2, y - 5, width(), 10), Qt::AlignVCenter, tick.label);
    }
}

void HYAudioControl::drawCircular(QPainter& painter) const {
    const QRectF square = canvas();
    painter.setBrush(Qt::black);
    painter.drawEllipse(square);
    if (const double level = (leftVolume() + rightVolume()) / 2; level > 0) {
        QPainterPath wedge(square.center());
        wedge.arcTo(square, 90 + Sweep / 2, -Sweep * level);
        painter.save();
        painter.setClipPath(wedge);
        drawImage(painter, square, imageNamed(QStringLiteral("AudioKnobLevelGradient")));
        painter.restore();
    }
    if (!isKnobEnabled_) return;
    QLinearGradient face(square.bottomLeft(), square.topLeft());
    face.setStops(themeFor(this).backgroundGradientForState(isTracking_, false, !isEnabled()));
    painter.setBrush(face);
    painter.drawEllipse(square.adjusted(2.1, 2.1, -2.1, -2.1));
    painter.save();
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.translate(square.center());
    painter.rotate((value_ / maxValue_ - 0.5) * Sweep);
    drawImage(painter, square.translated(-square.center()), imageNamed(QStringLiteral("AudioKnobLevelIndicator")));
    painter.restore();
}

} // namespace vela
