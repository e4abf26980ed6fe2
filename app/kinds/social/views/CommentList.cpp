#include "app/kinds/social/views/CommentList.h"

#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "platform/ui/MeantClicks.h"

#include <QScrollBar>

namespace vela {

CommentList::CommentList(HYCommentsTableCellView::SwitchLive switchLive)
    : switchLive_(std::move(switchLive)), note_(new Label({}, Font::Note, Tone::Primary)) {
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn); // so that the Live buttons never move sideways
    verticalScrollBar()->setSingleStep(stepsPerRow / 3);
    viewport()->setBackgroundRole(QPalette::Window);
    layoutTimer_.setSingleShot(true);
    connect(&layoutTimer_, &QTimer::timeout, this, [this] { rearrange(); });
    note_->setParent(this);
    note_->setAutoFillBackground(true);
    note_->setAlignment(Qt::AlignCenter);
    note_->setAttribute(Qt::WA_TransparentForMouseEvents);
    note_->hide();
}

void CommentList::setComments(QList<Ref<HYComment>> comments) {
    const int first = verticalScrollBar()->value() / stepsPerRow;
    const auto anchor = comments_.value(first + addedAbove_);
    comments_ = std::move(comments);
    const auto place = anchor ? comments_.indexOf(anchor) : -1;
    addedAbove_ = place < 0 ? 0 : int(place) - first;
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

const QWidget* CommentList::pointedRow() const {
    return underMouse() ? viewport()->childAt(viewport()->mapFromGlobal(QCursor::pos())) : nullptr;
}

void CommentList::rearrange() {
    const QWidget* before = pointedRow();
    layOutRows();
    if (pointedRow() != before) noteMoves();
}

void CommentList::showEvent(QShowEvent*) {
    layOutRows();
    noteMoves();
}

void CommentList::scrollContentsBy(int, int) {
    isHeld_ = false;
    layOutRows();
}

void CommentList::goToTopIfHeld() {
    if (!std::exchange(isHeld_, false)) return;
    const QSignalBlocker quiet(verticalScrollBar());
    verticalScrollBar()->setValue(0);
    layOutRows();
}

void CommentList::updateNote() {
    if (verticalScrollBar()->value() == 0) newAbove_ = 0;
    note_->setText(newAbove_ == 1 ? QStringLiteral("1 new comment") : QStringLiteral("%1 new comments").arg(newAbove_));
    note_->resize(note_->sizeHint() + QSize(4, 1) * Card::distance);
    note_->move((width() - note_->width()) / 2, 0);
    note_->setVisible(newAbove_ > 0);
}

void CommentList::layOutRows() {
    if (!isVisible()) return;
    QScrollBar& bar = *verticalScrollBar();
    {
        const QSignalBlocker quiet(bar);
        const int added = std::exchange(addedAbove_, 0), before = bar.value();
        const bool staysInPlace = before > 0 || underMouse();
        const int position = staysInPlace ? std::max(0, before + added * stepsPerRow) : 0;
        isHeld_ |= before == 0 && position > 0;
        newAbove_ += std::max(0, added);
        // Held rows leave room below them, if need be.
        bar.setMaximum(isHeld_ ? std::max(position, lastPosition()) : lastPosition());
        bar.setPageStep(viewport()->height() * 2 / 3);
        bar.setValue(position);
    }
    updateNote();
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
        // Else another comment's Live button would get the keys.
        if (cell->isAncestorOf(window()->focusWidget())) setFocus();
        cell->hide();
        cell->deleteLater();
    }
}

} // namespace vela
