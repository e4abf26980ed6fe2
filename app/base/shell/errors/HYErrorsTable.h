#pragma once

#include "platform/object/Result.h"

#include <QAbstractListModel>
#include <QIcon>
#include <QStyledItemDelegate>

class QWidget;

namespace vela {

// The rows of the table that shows several errors: description, reason and suggestion of each, as far as it has them.
class HYErrorsDataSource : public QAbstractListModel {
public:
    using QAbstractListModel::QAbstractListModel;

    const QList<Error>& errors() const { return errors_; }
    void setErrors(const QList<Error>& errors);

    int rowCount(const QModelIndex& parent = {}) const override { return parent.isValid() ? 0 : int(errors_.size()); }
    QVariant data(const QModelIndex& index, int role = Qt::DisplayRole) const override;

private:
    QList<Error> errors_;
};

// Draws an icon at the left of a row, and the wrapped text beside it.
class HYErrorTableCell : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    QIcon icon;
    bool drawsIcon = true;

    QRect imageFrameForCellFrame(const QRect& frame) const; // empty when none is drawn
    QRect textFrame(const QRect& frame) const;

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;

private:
    int stripWidth() const;
};

QWidget* makeErrorsTable(const QList<Error>& errors);

} // namespace vela
