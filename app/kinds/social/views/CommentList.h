#pragma once

#include "app/kinds/social/views/HYCommentsTableCellView.h"

#include <QAbstractScrollArea>
#include <QTimer>

namespace vela {

class Label;

// Shows any number of comments in rows of their own heights. Only the rows in sight and the last few are ever measured,
// and only those in sight have a view, so nothing it does takes longer for a longer list: for the scroll bar all rows
// count the same. While the pointer is on the list, or it is scrolled, rows that come or go above leave those in sight
// where they are.
class CommentList : public QAbstractScrollArea {
public:
    explicit CommentList(HYCommentsTableCellView::SwitchLive switchLive);

    const QList<Ref<HYComment>>& comments() const { return comments_; }
    void setComments(QList<Ref<HYComment>> comments);
    void prepend(const Ref<HYComment>& comment);

protected:
    void resizeEvent(QResizeEvent*) override;
    void showEvent(QShowEvent*) override;
    void leaveEvent(QEvent*) override { goToTopIfHeld(); }
    void hideEvent(QHideEvent*) override { goToTopIfHeld(); }
    void scrollContentsBy(int, int) override;

private:
    static constexpr int stepsPerRow = HYCommentsTableCellView::leastHeight;
    int heightOfRow(int row);
    int lastPosition();
    void layOutRows();
    void rearrange();
    void goToTopIfHeld();
    void updateNote();
    const QWidget* pointedRow() const;

    const HYCommentsTableCellView::SwitchLive switchLive_;
    QList<Ref<HYComment>> comments_;
    QHash<QString, int> rowHeightCache_; // by UUID, for the present width
    QHash<const HYComment*, HYCommentsTableCellView*> cells_;
    int addedAbove_ = 0;  // rows, since the last layout; fewer than 0 when some have gone
    int newAbove_ = 0;    // since rows were last kept in place
    bool isHeld_ = false; // at the newest, but for those that have come since the pointer is there
    Label* const note_;
    QTimer layoutTimer_;
};

} // namespace vela
