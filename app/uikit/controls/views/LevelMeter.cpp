/*
 * Shows a bar for each audio channel by copying from two cached pictures, one with the bars fully
 * lit and one with them dark. New values become lengths in device pixels, and only the strip
 * between the old and the new length is repainted. Resizing drops the pictures, and the next paint
 * makes them again.
 */
#include "controls/views/LevelMeter.h"

#include "controls/HYTheme.h"

#include <QPaintEvent>
#include <QPainter>
#include <cmath>

namespace vela {

namespace {
constexpr int gap = 2;
}

// At least one channel, so barOf doesn't divide by zero.
LevelMeter::LevelMeter(Qt::Orientation orientation, int channels, QWidget* parent)
    : QWidget(parent), orientation_(orientation), channels_(std::clamp(channels, 1, 12)) {}

QSize LevelMeter::sizeHint() const {
    const QSize size(120, channels_ * 5 + (channels_ - 1) * gap);
    return orientation_ == Qt::Horizontal ? size : size.transposed();
}

int LevelMeter::length() const {
    return int(std::lround((orientation_ == Qt::Horizontal ? width() : height()) * devicePixelRatio()));
}

QRectF LevelMeter::barOf(int channel) const {
    const double across = orientation_ == Qt::Horizontal ? height() : width();
    // Whole pixels keep the bars equally thick. 24 across for three channels gives (24 - 4) / 3,
    // rounded down to 6, with bars at 0, 8 and 16.
    const double thickness = std::max(1.0, std::floor((across - gap * (channels_ - 1)) / channels_));
    const double offset = channel * (thickness + gap);
    return orientation_ == Qt::Horizontal ? QRectF(0, offset, width(), thickness)
                                          : QRectF(offset, 0, thickness, height());
}

// from and to count device pixels from the quiet end, which is at the bottom in a vertical meter.
// With a height of 100 at a ratio of 2, 0 to 50 is the strip from 75 down to 100.
QRectF LevelMeter::part(int channel, int from, int to) const {
    QRectF bar = barOf(channel);
    const double pixel = 1 / devicePixelRatio();
    if (orientation_ == Qt::Horizontal) return {from * pixel, bar.top(), (to - from) * pixel, bar.height()};
    return {bar.left(), height() - to * pixel, bar.width(), (to - from) * pixel};
}

void LevelMeter::setValues(const HYAudioMeterValues& values) {
    values_ = values;
    const int whole = length();
    for (int i = 0; i < channels_; ++i) {
        const float level = std::clamp(HYAudioMeterValuesGetNormalizedLevel(values, i), 0.0f, 1.0f);
        const int lit = int(std::lround(level * float(whole)));
        const int before = std::exchange(lit_[i], lit);
        // Going from 80 to 95 repaints just those 15, rounded outwards to whole logical pixels.
        if (lit != before) update(part(i, std::min(lit, before), std::max(lit, before)).toAlignedRect());
    }
}

void LevelMeter::resizeEvent(QResizeEvent*) {
    on_ = off_ = QPixmap();
    // The lit lengths depend on the size, so the last values are measured again.
    setValues(values_);
}

void LevelMeter::drawBars() {
    const HYTheme& theme = themeFor(this);
    const double resolution = devicePixelRatio();
    QLinearGradient gradient(0, orientation_ == Qt::Horizontal ? 0 : height(),
                             orientation_ == Qt::Horizontal ? width() : 0, 0);
    QGradientStops stops = theme.audioLevelGradient;
    stops[1].first += 1e-6; // the colour jumps here
    gradient.setStops(stops);
    for (auto [picture, brush] :
         {std::pair(&on_, QBrush(gradient)), {&off_, QBrush(theme.windowContentBackgroundColor)}}) {
        *picture = QPixmap(size() * resolution);
        // From here on the painter takes logical coordinates, so barOf fits as it is.
        picture->setDevicePixelRatio(resolution);
        picture->fill(Qt::transparent);
        QPainter painter(picture);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(brush);
        for (int i = 0; i < channels_; ++i) painter.drawRoundedRect(barOf(i), 1.5, 1.5);
    }
}

void LevelMeter::paintEvent(QPaintEvent* event) {
    // The ratio can change without a resize, as on a move to another screen.
    if (on_.isNull() || on_.devicePixelRatio() != devicePixelRatio()) drawBars();
    QPainter painter(this);
    const double resolution = devicePixelRatio();
    auto draw = [&](const QPixmap& picture, const QRectF& place) {
        const QRectF shown = place.intersected(event->rect());
        if (!shown.isEmpty())
            painter.drawPixmap(shown, picture, QRectF(shown.topLeft() * resolution, shown.size() * resolution));
    };
    for (int i = 0; i < channels_; ++i) {
        draw(on_, part(i, 0, lit_[i]));
        draw(off_, part(i, lit_[i], length()));
    }
}

} // namespace vela
