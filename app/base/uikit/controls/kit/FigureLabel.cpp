#include "app/base/uikit/controls/kit/FigureLabel.h"

#include <QGridLayout>
#include <QPainter>
#include <cmath>

namespace vela {

namespace {

constexpr int leastColumn = 110; // room for "402.68 Kbit/s" and a gap

struct Cell {
    QString text;
    double width;
};

// Whatever is no digit and no colon stays together, and keeps its kerning.
QList<Cell> cellsOf(const QString& text, const QFont& font) {
    const QFontMetricsF metrics(font);
    const double digit = metrics.horizontalAdvance(u'0'), colon = metrics.horizontalAdvance(u':');
    QList<Cell> cells;
    bool isInWord = false;
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar c = text[i];
        const bool isBetweenDigits = i > 0 && i + 1 < text.size() && text[i - 1].isDigit() && text[i + 1].isDigit();
        if (c.isDigit() || c == u':' || (c == u' ' && isBetweenDigits)) {
            cells.append({c, c.isDigit() ? digit : colon});
            isInWord = false;
            continue;
        }
        if (!std::exchange(isInWord, true)) cells.append({{}, 0});
        cells.last().text += c;
        cells.last().width = metrics.horizontalAdvance(cells.last().text);
    }
    return cells;
}

double widthOfAll(const QList<Cell>& cells) {
    double width = 0;
    for (const Cell& cell : cells) width += cell.width;
    return width;
}

} // namespace

FigureLabel::FigureLabel(const QString& text, Font font) : QLabel(text) {
    setTextFormat(Qt::PlainText);
    setFont(themeFont(font));
}

QSize FigureLabel::sizeHint() const {
    return {int(std::ceil(widthOf(text(), font()))), fontMetrics().height()};
}

double FigureLabel::widthOf(const QString& text, const QFont& font) {
    return widthOfAll(cellsOf(text, font));
}

void FigureLabel::draw(QPainter& painter, const QRectF& rect, Qt::Alignment alignment, const QString& text) {
    const QList<Cell> cells = cellsOf(text, painter.font());
    const double rest = rect.width() - widthOfAll(cells);
    double x = rect.left() + (alignment & Qt::AlignRight ? rest : alignment & Qt::AlignHCenter ? rest / 2 : 0);
    for (const Cell& cell : cells) {
        painter.drawText(QRectF(x, rect.top(), cell.width, rect.height()),
                         Qt::AlignCenter | Qt::TextDontClip | Qt::TextIncludeTrailingSpaces, cell.text);
        x += cell.width;
    }
}

void FigureLabel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setPen(palette().color(foregroundRole()));
    draw(painter, contentsRect(), alignment(), text());
}

FigureGrid::FigureGrid(QWidget* parent) : QWidget(parent), grid_(new QGridLayout(this)) {
    grid_->setContentsMargins(0, 0, 0, 0);
    grid_->setHorizontalSpacing(8);
    grid_->setVerticalSpacing(6);
    grid_->setSizeConstraint(QLayout::SetNoConstraint);
}

FigureLabel* FigureGrid::add(const QString& caption) {
    auto* cell = new QWidget(this);
    cell->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed); // a longer figure moves no column
    auto* column = new QVBoxLayout(cell);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(1);
    auto* figure = new FigureLabel;
    figure->setAccessibleName(caption);
    column->addWidget(new Label(caption, Font::Note, Tone::Secondary));
    column->addWidget(figure);
    cells_.append(cell);
    arrange(int(cells_.size()));
    return figure;
}

QSize FigureGrid::minimumSizeHint() const {
    return {leastColumn, grid_->minimumSize().height()};
}

void FigureGrid::resizeEvent(QResizeEvent*) {
    const int columns = std::clamp(width() / leastColumn, 1, std::max(1, int(cells_.size())));
    if (columns != columns_) arrange(columns);
}

void FigureGrid::arrange(int columns) {
    columns_ = columns;
    for (QWidget* cell : cells_) grid_->removeWidget(cell);
    for (int i = 0; i < cells_.size(); ++i) {
        grid_->addWidget(cells_[i], i / columns, i % columns);
        grid_->setColumnStretch(i, i < columns ? 1 : 0);
    }
    updateGeometry();
}

} // namespace vela
