#pragma once

#include <QWidget>

class QVBoxLayout;

namespace vela {

// The rounded plate of a source, layer or output. Its parts lie one below the other, from edge to edge.
class Card : public QWidget {
    Q_OBJECT
public:
    static constexpr int radius = 5;
    static constexpr int distance = 5;    // from the edges of a list, and from each other
    static constexpr int buttonInset = 8; // of Live, Start and Stop from the right edge

    explicit Card(QWidget* parent = nullptr);
    QVBoxLayout* column() const { return column_; }
    // An invalid colour is the usual one.
    void setColor(const QColor& color);

    // For lists that paint their rows without widgets.
    static void draw(QPainter& painter, const QRectF& rect, const QColor& color, const QColor& outline = {});
    // Fills a part of a card, leaving out the card's corners. What lies in no card gets corners of its own.
    static void fillPart(QPainter& painter, const QWidget& part, const QColor& color);

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QVBoxLayout* const column_;
    QColor color_;
};

// The darker part of a card, on which its settings or details lie. Controllers add their views to it as children.
class CardWell : public QWidget {
    Q_OBJECT
public:
    explicit CardWell(QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent*) override;
};

} // namespace vela
