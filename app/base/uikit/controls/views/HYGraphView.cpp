#include "app/base/uikit/controls/views/HYGraphView.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>

namespace vela {

HYGraphView::HYGraphView(QWidget* parent) : QWidget(parent) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
}

void HYGraphView::setMaxValue(std::optional<double> maxValue) {
    if (std::exchange(maxValue_, maxValue) != maxValue) update();
}

void HYGraphView::updateWith(const QList<double>& values) {
    const qsizetype count = std::max(2, numberOfDataPoints), missing = std::max<qsizetype>(0, count - values.size());
    const double largest = values.isEmpty() ? 1 : *std::max_element(values.begin(), values.end());
    const double top = maxValue_.value_or(1.05 * largest);
    normalizedPoints_.clear();
    for (qsizetype i = 0; i < count; ++i) {
        const double height = i < missing ? 0 : values[i - missing] / top;
        normalizedPoints_.append({double(i) / double(count - 1), height > 0 && std::isfinite(height) ? height : 0});
    }
    update();
}

void HYGraphView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), QColor(255, 255, 255, 25));
    if (normalizedPoints_.isEmpty()) return;

    // Points lie in the middle of device pixels, so that level lines are crisp.
    const double scale = devicePixelRatioF();
    const auto place = [&](const QPointF& point) {
        const QPointF pixel(point.x() * width() * scale, (1 - point.y()) * height() * scale);
        return QPointF(std::round(pixel.x()) - 0.5, std::round(pixel.y()) - 0.5) / scale;
    };
    QPainterPath path(QPointF(-1, height() + 1));
    path.lineTo(-1, place(normalizedPoints_.first()).y());
    for (const QPointF& point : normalizedPoints_) path.lineTo(place(point));
    path.lineTo(width() + 1, place(normalizedPoints_.last()).y());
    path.lineTo(width() + 1, height() + 1);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Qt::white, 1.5 / scale));
    painter.setBrush(QColor(255, 255, 255, 128));
    painter.drawPath(path);
}

} // namespace vela
