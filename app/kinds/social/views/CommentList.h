#pragma once

#include "app/kinds/social/views/HYCommentsTableCellView.h"

#include <QAbstractScrollArea>
#include <QTimer>

namespace vela {

// Shows any number of comments in rows of their own heights. Only the rows in sight and the last few are ever measured,
// and only those in sight have a view, so nothing it does takes longer for a longer list: for the scroll bar all rows
// count the same. Once it is scrolled, new rows leave those in sight where they are.
class CommentList : public QAbstractScrollArea {
public:
    explicit CommentList(HYCommentsTableCellView::SwitchLive switchLive);

    const QList<Ref<HYComment>>& comments() const { return comments_; }
    void setComments(QList<Ref<HYComment>> comments);
    void prepend(const Ref<HYComment>& comment);

protected:
    void resizeEvent(QResizeEvent*) override;
    void showEvent(QShowEvent*) override { layOutRows(); }
    void scrollContentsBy(int, int) override { layOutRows(); }

private:
    static constexpr int stepsPerRow = HYCommentsTableCellView::leastHeight;
    int heightOfRow(int row);
    int lastPosition();
    void layOutRows();

    const HYCommentsTableCellView::SwitchLive switchLive_;
    QList<Ref<HYComment>> comments_;
    QHash<QString, int> rowHeightCache_; // by UUID, for the present width
    QHash<const HYComment*, HYCommentsTableCellView*> cells_;
    int addedAbove_ = 0; // rows, since the last layout
    QTimer layoutTimer_;
};

} // namespace vela
