#pragma once

#include "platform/object/Object.h"

#include <QWidget>

namespace vela {

class HYFilter;
class HYSourceRepositoryCellView;
class HYSourceRepositoryFilterCellView;

// The filters in a source's card. Their rows can be dragged within it, and nowhere else. What the user asks for goes to
// the card's delegate.
class HYSourceRepositoryFilterTableView : public QWidget {
    Q_OBJECT
public:
    static constexpr int rowHeight = 19;

    HYSourceRepositoryFilterTableView(HYSourceRepositoryCellView& cell, QWidget* parent);
    void setFilters(const QList<Ref<HYFilter>>& filters);

protected:
    void resizeEvent(QResizeEvent*) override { layOut(); }
    void paintEvent(QPaintEvent*) override;
    void contextMenuEvent(QContextMenuEvent*) override;
    void mousePressEvent(QMouseEvent*) override;
    void mouseMoveEvent(QMouseEvent*) override;
    void dragEnterEvent(QDragEnterEvent*) override;
    void dragMoveEvent(QDragMoveEvent*) override;
    void dragLeaveEvent(QDragLeaveEvent*) override;
    void dropEvent(QDropEvent*) override;

private:
    void layOut();
    void configureFilter(int index);
    void removeFilter(int index);
    void showGap(int gap);
    Ref<HYFilter> filterAt(int index) const;
    int indexOf(const Ref<HYFilter>& filter) const; // -1 when it has gone

    HYSourceRepositoryCellView& cell_;
    QList<HYSourceRepositoryFilterCellView*> rows_;
    QPoint pressed_;
    Weak<HYFilter> dragged_;
    int dropGap_ = -1; // above that row
};

} // namespace vela
