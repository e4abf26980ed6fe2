#include "app/kinds/social/views/CommentList.h"

#include "app/base/uikit/controls/kit/Card.h"

#include <QScrollBar>

namespace vela {

CommentList::CommentList(HYCommentsTableCellView::SwitchLive switchLive) : switchLive_(std::move(switchLive)) {
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn); // so that the Live buttons never move sideways
    verticalScrollBar()->setSingleStep(stepsPerRow / 3);
    viewport()->setBackgroundRole(QPalette::Window);
    layoutTimer_.setSingleShot(true);
    connect(&layoutTimer_, &QTimer::timeout, this, [this] { layOutRows(); });
}

void CommentList::setComments(QList<Ref<HYComment>> comments) {
    comments_ = std::move(comments);
    addedAbove_ = 0;
    layoutTimer_.start(0);
}

void CommentList::prepend(const Ref<HYComment>& comment) {
    comments_.prepend(comment);
    ++addedAbove_;
    layoutTimer_.start(0);
}

void CommentList::resizeEvent(QResizeEvent*) {
    rowHeightCache_.clear();
    layOutRows();
}

int CommentList::heightOfRow(int row) {
    const HYComment& comment = *comments_.at(row);
    int& height = rowHeightCache_[comment.uuid()];
    if (height == 0) height = HYCommentsTableCellView::heightOf(comment, viewport()->width());
    return height;
}

// Where the last row ends at the lower edge.
int CommentList::lastPosition() {
    int room = viewport()->height() - Card::distance;
    for (int row = int(comments_.size()) - 1; row >= 0; --row) {
        const int height = heightOfRow(row);
        if ((room -= height) < 0) return row * stepsPerRow + qCeil(double(-room) * stepsPerRow / height);
    }
    return 0;
}

void CommentList::layOutRows() {
    if (!isVisible()) return;
    QScrollBar& bar = *verticalScrollBar();
    {
        const QSignalBlocker quiet(bar);
        const int added = std::exchange(addedAbove_, 0), position = bar.value();
        bar.setMaximum(lastPosition());
        bar.setPageStep(viewport()->height() * 2 / 3);
        if (position > 0) bar.setValue(position + added * stepsPerRow);
    }
    auto outOfSight = std::exchange(cells_, {});
    const int first = bar.value() / stepsPerRow;
    int top = first < comments_.size() ? -heightOfRow(first) * (bar.value() % stepsPerRow) / stepsPerRow : 0;
    for (int row = first; row < comments_.size() && top < viewport()->height(); top += heightOfRow(row++)) {
        const Ref<HYComment>& comment = comments_.at(row);
        auto* cell = outOfSight.take(comment.get());
        if (!cell) cell = new HYCommentsTableCellView(comment, switchLive_, viewport());
        cell->setGeometry(0, top, viewport()->width(), heightOfRow(row));
        cell->show();
        cells_.insert(comment.get(), cell);
    }
    for (auto* cell : std::as_const(outOfSight)) {
        if (cell->isAncestorOf(focusWidget())) setFocus(); // else another comment's Live button would get the keys
        cell->hide();
        cell->deleteLater();
    }
}

} // namespace vela
