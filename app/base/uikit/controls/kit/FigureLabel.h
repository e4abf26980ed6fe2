#pragma once

#include "app/base/uikit/controls/kit/Fonts.h"

class QGridLayout;

namespace vela {

// A text with digits that change. Each digit has a cell of the same width, as has each colon and the blank that stands
// for a blinking one, so that nothing moves while it counts.
class FigureLabel : public QLabel {
    Q_OBJECT
public:
    explicit FigureLabel(const QString& text = {}, Font font = Font::Figure);
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

    // For controls that paint figures themselves; in the painter's font and pen.
    static double widthOf(const QString& text, const QFont& font);
    static void draw(QPainter& painter, const QRectF& rect, Qt::Alignment alignment, const QString& text);

protected:
    void paintEvent(QPaintEvent*) override;
};

// Figures below their captions, in equal columns that wrap.
class FigureGrid : public QWidget {
    Q_OBJECT
public:
    explicit FigureGrid(QWidget* parent = nullptr);
    FigureLabel* add(const QString& caption);
    QSize minimumSizeHint() const override;

protected:
    void resizeEvent(QResizeEvent*) override;

private:
    void arrange(int columns);
    QGridLayout* const grid_;
    QList<QWidget*> cells_;
    int columns_ = 0;
};

} // namespace vela
