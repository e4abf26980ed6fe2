#include "app/base/uikit/controls/kit/Card.h"

#include "app/base/uikit/controls/HYTheme.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vela {

namespace {

constexpr double outlineWidth = 1.5;

QVBoxLayout* tightColumn(QWidget* widget) {
    auto* column = new QVBoxLayout(widget);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    return column;
}

} // namespace

Card::Card(QWidget* parent) : QWidget(parent), column_(tightColumn(this)) {}

void Card::setColor(const QColor& color) {
    if (std::exchange(color_, color) != color) update();
}

void Card::draw(QPainter& painter, const QRectF& rect, const QColor& color, const QColor& outline) {
    const double inset = outline.isValid() ? outlineWidth / 2 : 0;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(outline.isValid() ? QPen(outline, outlineWidth) : QPen(Qt::NoPen));
    painter.setBrush(color);
    painter.drawRoundedRect(rect.adjusted(inset, inset, -inset, -inset), radius - inset, radius - inset);
    painter.restore();
}

void Card::fillPart(QPainter& painter, const QWidget& part, const QColor& color) {
    for (const QWidget* above = part.parentWidget(); above; above = above->parentWidget())
        if (const auto* card = qobject_cast<const Card*>(above))
            return draw(painter, QRect(part.mapFrom(card, QPoint()), card->size()), color);
    draw(painter, part.rect(), color);
}

void Card::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw(painter, rect(), color_.isValid() ? color_ : themeFor(this).sourceRepositoryCellColor);
}

CardWell::CardWell(QWidget* parent) : QWidget(parent) {
    tightColumn(this);
}

void CardWell::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    Card::fillPart(painter, *this, themeFor(this).windowFrameBackgroundColor);
}

} // namespace vela
