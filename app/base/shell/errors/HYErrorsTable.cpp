#include "app/base/shell/errors/HYErrorsTable.h"

#include "platform/data/Bundle.h"
#include "platform/ui/Labels.h"

#include <QApplication>
#include <QListView>
#include <QPainter>
#include <QStyle>

namespace vela {

namespace {
constexpr int margin = 3, iconSide = 48;
constexpr int wraps = Qt::AlignLeft | Qt::AlignVCenter | Qt::TextWordWrap;
} // namespace

void HYErrorsDataSource::setErrors(const QList<Error>& errors) {
    beginResetModel();
    errors_ = errors;
    endResetModel();
}

QVariant HYErrorsDataSource::data(const QModelIndex& index, int role) const {
    if (role != Qt::DisplayRole || index.row() < 0 || index.row() >= errors_.size()) return {};
    const Error& error = errors_[index.row()];
    QStringList lines{error.localizedDescription()};
    if (lines[0].isEmpty())
        return Bundle::main().localizedString("ErrorDescriptionUnknown", "An unknown error occurred.");
    for (const QString& line : {error.localizedFailureReason(), error.localizedRecoverySuggestion()})
        if (!line.isEmpty()) lines.append(line);
    return lines.join('\n');
}

int HYErrorTableCell::stripWidth() const {
    if (!drawsIcon) return 0;
    return margin + (icon.isNull() ? 0 : iconSide);
}

QRect HYErrorTableCell::imageFrameForCellFrame(const QRect& frame) const {
    if (!drawsIcon || icon.isNull()) return {};
    return {frame.x() + margin, frame.y() + (frame.height() - iconSide + 1) / 2, iconSide, iconSide};
}

QRect HYErrorTableCell::textFrame(const QRect& frame) const {
    return frame.adjusted(stripWidth() + 2 * margin, margin, -margin, -margin);
}

void HYErrorTableCell::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const {
    const bool isSelected = option.state & QStyle::State_Selected;
    if (isSelected) painter->fillRect(option.rect, option.palette.highlight());
    icon.paint(painter, imageFrameForCellFrame(option.rect));
    painter->setPen(option.palette.color(isSelected ? QPalette::HighlightedText : QPalette::Text));
    painter->drawText(textFrame(option.rect), wraps, breakable(index.data().toString()));
}

QSize HYErrorTableCell::sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const {
    auto* view = qobject_cast<const QAbstractItemView*>(option.widget);
    const int width = view ? view->viewport()->width() : 400;
    const QRect text =
        option.fontMetrics.boundingRect(textFrame({0, 0, width, 10000}), wraps, breakable(index.data().toString()));
    return {width, std::max(text.height(), icon.isNull() ? 0 : iconSide) + 4 * margin};
}

QWidget* makeErrorsTable(const QList<Error>& errors) {
    auto* table = new QListView;
    auto* source = new HYErrorsDataSource(table);
    source->setErrors(errors);
    auto* cell = new HYErrorTableCell(table);
    cell->icon = QApplication::style()->standardIcon(QStyle::SP_MessageBoxWarning);
    table->setModel(source);
    table->setItemDelegate(cell);
    table->setResizeMode(QListView::Adjust); // rows are measured anew for the width that they get
    table->setVerticalScrollMode(QListView::ScrollPerPixel);
    table->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    table->setMinimumSize(460, 200);
    return table;
}

} // namespace vela
