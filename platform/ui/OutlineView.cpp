#include "platform/ui/OutlineView.h"

#include "platform/ui/KeyboardFrame.h"
#include "platform/ui/MeantClicks.h"
#include "platform/ui/Menu.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>

namespace vela {

namespace {
constexpr int glideMilliseconds = 180, spareViews = 24;

QString nameOf(const Object& item) {
    for (const char* key : {"name", "title", "userName"})
        if (const QString name = item.valueForKey(key).toString(); !name.isEmpty()) return name;
    return {};
}
} // namespace

OutlineView::OutlineView(QWidget* parent) : QAbstractScrollArea(parent) {
    setFrameShape(QFrame::NoFrame);
    setFocusPolicy(Qt::StrongFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    viewport()->setAcceptDrops(true);
    viewport()->setBackgroundRole(QPalette::Base);
    verticalScrollBar()->setSingleStep(12);
    glide_.setStartValue(0.0);
    glide_.setEndValue(1.0);
    glide_.setDuration(glideMilliseconds);
    glide_.setEasingCurve(QEasingCurve::OutCubic);
    connect(&glide_, &QVariantAnimation::valueChanged, this, &OutlineView::placeViews);
    new KeyboardFrame(this);
}

OutlineView::~OutlineView() = default;

// A source is often the controller of the view, and so goes shortly before it. Nobody is told.
OutlineSource::~OutlineSource() {
    for (const auto& view : views_) {
        if (!view || view->source_ != this) continue;
        view->source_ = nullptr;
        for (auto& row : view->rows_) view->recycle(row.view);
        view->rows_.clear();
        view->selected_.clear();
        view->drop_.reset();
        view->mayDrag_ = false;
    }
}

void OutlineView::setSource(OutlineSource* source) {
    source_ = source;
    if (source) source->views_.emplace_back(this);
    reloadData();
}

// ---- Rows

void OutlineView::readRows(const Ref<Object>& parent, int level, std::vector<Row>& rows) {
    for (const auto& item : source_->childrenOf(parent)) {
        rows.push_back({item, parent, level});
        if (source_->isExpandable(item) && expanded_.contains(item)) readRows(item, level + 1, rows);
    }
}

void OutlineView::reloadData() {
    for (Row& row : rows_) {
        recycle(row.view);
        row.height = 0;
    }
    replaceRows(false);
}

void OutlineView::updateChildren() {
    noteMoves();
    replaceRows(true);
}

void OutlineView::replaceRows(bool animated) {
    std::vector<Row> rows;
    if (source_) readRows(nullptr, 0, rows);
    std::map<Object*, Row*> before;
    for (Row& row : rows_) before[row.item.get()] = &row;
    for (Row& row : rows) {
        auto old = before.find(row.item.get());
        if (old == before.end()) {
            row.shownTop = -1; // comes in at its place
            continue;
        }
        row.view = std::exchange(old->second->view, nullptr);
        row.shownTop = old->second->shownTop;
        row.height = old->second->height;
    }
    for (Row& row : rows_) recycle(row.view);
    const Ref<Object> clicked = itemAt(clickedRow_), anchor = itemAt(anchorRow_);
    rows_ = std::move(rows);
    clickedRow_ = rowOf(clicked);
    if (const int row = rowOf(anchor); row >= 0) anchorRow_ = row;

    QList<Ref<Object>> kept;
    for (const auto& item : selected_)
        if (rowOf(item) >= 0) kept.append(item);
    layOut();
    for (Row& row : rows_)
        if (!animated || row.shownTop < 0) row.shownTop = row.top;
    if (animated) glide_.start();
    placeViews();
    setSelection(kept);
}

void OutlineView::layOut() {
    int top = 0;
    for (Row& row : rows_) {
        if (row.height == 0) row.height = source_->heightOf(row.item);
        if (row.height == 0) row.height = buildView(row)->sizeHint().height();
        row.top = top;
        top += row.height;
    }
    verticalScrollBar()->setPageStep(viewport()->height());
    verticalScrollBar()->setRange(0, std::max(0, top - viewport()->height()));
}

QWidget* OutlineView::buildView(Row& row) {
    if (row.view) return row.view;
    row.view = source_->viewFor(row.item, *this);
    if (row.view->parentWidget() != viewport()) row.view->setParent(viewport());
    return row.view;
}

// Gives views to the rows in sight and takes them from the others.
void OutlineView::placeViews() {
    const double progress = glide_.state() == QAbstractAnimation::Running ? glide_.currentValue().toDouble() : 1;
    const int offset = verticalScrollBar()->value(), height = viewport()->height();
    for (Row& row : rows_) {
        const double top = row.shownTop + (row.top - row.shownTop) * progress;
        if (progress >= 1) row.shownTop = row.top;
        const int y = int(std::lround(top)) - offset;
        if (y + row.height <= 0 || y >= height) {
            recycle(row.view);
            continue;
        }
        const int x = row.level * indentation_;
        QWidget* view = buildView(row);
        view->setGeometry(x, y, viewport()->width() - x, row.height);
        if (!view->isVisible()) view->show();
    }
    viewport()->update();
}

void OutlineView::recycle(QPointer<QWidget>& view) {
    QPointer<QWidget> gone = std::exchange(view, nullptr);
    if (!gone) return;
    const bool hasKeyboard = gone->isAncestorOf(window()->focusWidget());
    gone->hide();                // first: a field that goes with its row is not one that the user has left
    if (hasKeyboard) setFocus(); // else the next control would keep it, maybe a field
    const QString kind = gone->property("velaKind").toString();
    if (kind.isEmpty() || spares_.count(kind) >= spareViews)
        gone->deleteLater();
    else
        spares_.emplace(kind, gone);
}

QWidget* OutlineView::reusableView(const QString& kind) {
    for (auto spare = spares_.find(kind); spare != spares_.end() && spare->first == kind;) {
        QPointer<QWidget> view = spare->second;
        spare = spares_.erase(spare);
        if (view) return view;
    }
    return nullptr;
}

void OutlineView::reloadItem(const Ref<Object>& item) {
    const int row = rowOf(item);
    if (row < 0) return;
    recycle(rows_[row].view);
    rows_[row].height = 0;
    layOut();
    placeViews();
}

void OutlineView::heightChanged(const Ref<Object>& item) {
    const int row = rowOf(item);
    if (row < 0) return;
    noteMoves();
    rows_[row].height = 0;
    layOut();
    glide_.start();
}

Ref<Object> OutlineView::itemAt(int row) const {
    return row >= 0 && row < rowCount() ? rows_[row].item : nullptr;
}

int OutlineView::rowOf(const Ref<Object>& item) const {
    auto found = std::find_if(rows_.begin(), rows_.end(), [&](const Row& row) { return row.item == item; });
    return found == rows_.end() ? -1 : int(found - rows_.begin());
}

int OutlineView::levelOf(int row) const {
    return itemAt(row) ? rows_[row].level : -1;
}

Ref<Object> OutlineView::parentOf(const Ref<Object>& item) const {
    const int row = rowOf(item);
    return row < 0 ? nullptr : rows_[row].parent;
}

QWidget* OutlineView::viewAt(int row) const {
    return itemAt(row) ? rows_[row].view.data() : nullptr;
}

QRect OutlineView::rectOf(int row) const {
    if (!itemAt(row)) return {};
    return {0, rows_[row].top - verticalScrollBar()->value(), viewport()->width(), rows_[row].height};
}

int OutlineView::rowAtPlace(const QPoint& place) const {
    const int y = place.y() + verticalScrollBar()->value();
    auto next = std::upper_bound(rows_.begin(), rows_.end(), y, [](int y, const Row& row) { return y < row.top; });
    if (next == rows_.begin()) return -1;
    const Row& row = *(next - 1);
    return y < row.top + row.height ? int(next - rows_.begin()) - 1 : -1;
}

void OutlineView::expand(const Ref<Object>& item, bool expanded) {
    if (expanded == isExpanded(item)) return;
    if (expanded)
        expanded_.append(item);
    else
        expanded_.removeOne(item);
    replaceRows(true);
    Q_EMIT expansionChanged();
}

bool OutlineView::isExpanded(const Ref<Object>& item) const {
    return expanded_.contains(item);
}

// ---- Selection

QList<int> OutlineView::selectedRows() const {
    QList<int> result;
    for (int row = 0; row < rowCount(); ++row)
        if (selected_.contains(rows_[row].item)) result.append(row);
    return result;
}

QList<Ref<Object>> OutlineView::selectedItems() const {
    QList<Ref<Object>> result;
    for (int row : selectedRows()) result.append(rows_[row].item);
    return result;
}

void OutlineView::selectRows(const QList<int>& rows) {
    QList<Ref<Object>> items;
    for (int row : rows)
        if (auto item = itemAt(row); item && source_->isSelectable(item)) items.append(item);
    if (!items.isEmpty()) anchorRow_ = rows.last();
    setSelection(items);
}

void OutlineView::setSelection(const QList<Ref<Object>>& items) {
    if (items == selected_) return;
    selected_ = items;
    viewport()->update();
    describeSelection();
    Q_EMIT selectionChanged();
}

// The list has the keyboard, and none of its rows: who hears the window learns only by this what Delete would delete.
void OutlineView::describeSelection() {
    setAccessibleDescription(selected_.size() == 1 ? nameOf(*selected_.constFirst())
                             : selected_.isEmpty() ? QString()
                                                   : QStringLiteral("%1 selected").arg(selected_.size()));
}

void OutlineView::moveSelection(int step, bool extend) {
    const QList<int> present = selectedRows();
    const int from = present.isEmpty() ? (step > 0 ? -1 : rowCount()) : step > 0 ? present.last() : present.first();
    int row = from;
    do row += step;
    while (itemAt(row) && !source_->isSelectable(itemAt(row)));
    if (!itemAt(row) && !extend) row = from; // of several rows the outermost stays
    if (!itemAt(row)) return;
    selectRows(extend && multiple_ ? present + QList<int>{row} : QList<int>{row});
    showSelectedRow(row);
}

QList<Ref<Object>> OutlineView::clickedItems() const {
    auto clicked = itemAt(clickedRow_);
    if (!clicked) return {};
    return selected_.contains(clicked) ? selectedItems() : QList<Ref<Object>>{clicked};
}

void OutlineView::scrollToRow(int row, bool animated) {
    if (!itemAt(row)) return;
    const QRect rect = rectOf(row);
    QScrollBar* bar = verticalScrollBar();
    int target = bar->value();
    if (rect.top() < 0)
        target += rect.top();
    else if (rect.bottom() > viewport()->height())
        target += std::min(rect.top(), rect.bottom() - viewport()->height() + 1); // a tall one shows its top
    if (target == bar->value()) return;
    if (!animated) return bar->setValue(target);
    auto* way = new QVariantAnimation(this);
    way->setDuration(500);
    way->setStartValue(bar->value());
    way->setEndValue(target);
    way->setEasingCurve(QEasingCurve::InOutCubic);
    connect(way, &QVariantAnimation::valueChanged, bar, [bar](const QVariant& value) { bar->setValue(value.toInt()); });
    way->start(QAbstractAnimation::DeleteWhenStopped);
}

// ---- Events

void OutlineView::focusInEvent(QFocusEvent*) {
    viewport()->update(); // the selection shows it
    describeSelection();  // it may have got another name
}

void OutlineView::paintEvent(QPaintEvent*) {
    QPainter painter(viewport());
    const int height = viewport()->height();
    for (int row = std::max(0, rowAtPlace({0, 0})); row < rowCount() && rectOf(row).top() < height; ++row)
        if (drawsSelection_ && selected_.contains(rows_[row].item))
            painter.fillRect(rectOf(row), palette().color(hasFocus() ? QPalette::Highlight : QPalette::Button));
    if (!drop_) return;
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(palette().color(QPalette::Highlight).lighter(150), 2));
    if (drop_->index < 0) {
        const QRect around = drop_->item ? rectOf(rowOf(drop_->item)) : viewport()->rect();
        painter.drawRoundedRect(around.adjusted(1, 1, -1, -1), 3, 3);
        return;
    }
    // Between two siblings: above the one at the index, or below the last.
    const auto siblings = source_->childrenOf(drop_->item);
    const bool atEnd = drop_->index >= siblings.size();
    const int row =
        siblings.isEmpty() ? rowOf(drop_->item) : rowOf(siblings[atEnd ? siblings.size() - 1 : drop_->index]);
    const int y = row < 0 ? 1 : atEnd ? rectOf(row).bottom() : rectOf(row).top();
    painter.drawLine(std::max(0, levelOf(row)) * indentation_, y, viewport()->width(), y);
}

void OutlineView::resizeEvent(QResizeEvent*) {
    layOut();
    placeViews();
}

void OutlineView::scrollContentsBy(int, int) {
    placeViews();
}

void OutlineView::mousePressEvent(QMouseEvent* event) {
    clickedRow_ = rowAtPlace(event->position().toPoint());
    pressed_ = event->position().toPoint();
    auto item = itemAt(clickedRow_);
    mayDrag_ = item && event->button() == Qt::LeftButton;
    selectOnRelease_ = false;
    if (event->button() != Qt::LeftButton) return;
    if (!item) return setSelection({});
    QList<int> rows = selectedRows();
    if (multiple_ && event->modifiers() & Qt::ControlModifier) {
        if (!rows.removeOne(clickedRow_)) rows.append(clickedRow_);
        selectRows(rows);
    } else if (multiple_ && event->modifiers() & Qt::ShiftModifier && anchorRow_ >= 0) {
        const int anchor = anchorRow_;
        rows.clear();
        for (int row = std::min(anchor, clickedRow_); row <= std::max(anchor, clickedRow_); ++row) rows.append(row);
        selectRows(rows);
        anchorRow_ = anchor;
    } else if (selected_.contains(item)) {
        selectOnRelease_ = true; // unless all selected rows are dragged
    } else {
        selectRows({clickedRow_});
    }
}

void OutlineView::mouseMoveEvent(QMouseEvent* event) {
    if (!mayDrag_ || !(event->buttons() & Qt::LeftButton)) return;
    if ((event->position().toPoint() - pressed_).manhattanLength() < QApplication::startDragDistance()) return;
    mayDrag_ = selectOnRelease_ = false;
    startDrag();
}

void OutlineView::mouseReleaseEvent(QMouseEvent*) {
    if (selectOnRelease_) selectRows({clickedRow_});
    selectOnRelease_ = mayDrag_ = false;
}

void OutlineView::mouseDoubleClickEvent(QMouseEvent* event) {
    const int row = rowAtPlace(event->position().toPoint());
    if (row >= 0) Q_EMIT activated(row);
}

void OutlineView::contextMenuEvent(QContextMenuEvent* event) {
    clickedRow_ = rowForMenu(*event);
    const bool isByKey = event->reason() == QContextMenuEvent::Keyboard && clickedRow_ >= 0;
    const QPoint place = isByKey ? viewport()->mapToGlobal(rectOf(clickedRow_).center()) : event->globalPos();
    if (Menu* menu = source_ ? source_->contextMenu(*this) : nullptr) menu->exec(place);
}

int OutlineView::rowForMenu(const QContextMenuEvent& event) const {
    if (event.reason() == QContextMenuEvent::Keyboard) return selectedRows().value(0, -1);
    return rowAtPlace(viewport()->mapFromGlobal(event.globalPos()));
}

void OutlineView::keyPressEvent(QKeyEvent* event) {
    if (focusWidget() && focusWidget() != this) return event->ignore(); // left over by a control in a row
    const auto item = selected_.isEmpty() ? nullptr : selected_.first();
    switch (event->key()) {
    case Qt::Key_Up:
        return moveSelection(-1, event->modifiers() & Qt::ShiftModifier);
    case Qt::Key_Down:
        return moveSelection(1, event->modifiers() & Qt::ShiftModifier);
    case Qt::Key_Left:
    case Qt::Key_Right:
        if (item && source_->isExpandable(item)) return expand(item, event->key() == Qt::Key_Right);
        break;
    case Qt::Key_Home:
        return verticalScrollBar()->setValue(0);
    case Qt::Key_End:
        return verticalScrollBar()->setValue(verticalScrollBar()->maximum());
    case Qt::Key_Return:
    case Qt::Key_Enter:
        if (item) return Q_EMIT activated(rowOf(item));
        break;
    case Qt::Key_Delete:
        return Q_EMIT deletePressed();
    case Qt::Key_A:
        if (multiple_ && event->modifiers() & Qt::ControlModifier) {
            QList<int> all;
            for (int row = 0; row < rowCount(); ++row) all.append(row);
            return selectRows(all);
        }
        break;
    default:
        break;
    }
    QAbstractScrollArea::keyPressEvent(event);
}

// ---- Drag and drop

void OutlineView::startDrag() {
    const auto items = clickedItems();
    const QList<DragItem> parcel = source_->dragItemsFor(items);
    if (parcel.isEmpty()) return;
    // A small piece, half transparent and beside the pointer, since the place to drop lies below that.
    constexpr QSize largest(140, 48);
    const QRect row = rectOf(clickedRow_);
    const QPixmap piece = viewport()->grab(QRect(row.topLeft(), row.size().boundedTo(largest)));
    QPixmap picture(piece.size());
    picture.setDevicePixelRatio(piece.devicePixelRatio());
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setOpacity(0.6);
    painter.drawPixmap(0, 0, piece);
    painter.end();
    runDrag(this, parcel, source_->dragOperations(), picture, QPoint(-12, -12));
}

// The middle half of a row is the row, its edges are the gaps above and below.
DropPlace OutlineView::placeAt(const QPoint& place) const {
    const int row = rowAtPlace(place);
    if (row < 0) return {nullptr, int(source_->childrenOf(nullptr).size())};
    const QRect rect = rectOf(row);
    const int quarter = rect.height() / 4;
    const auto& parent = rows_[row].parent;
    const int index = int(source_->childrenOf(parent).indexOf(rows_[row].item));
    if (place.y() < rect.top() + quarter) return {parent, index};
    if (place.y() > rect.bottom() - quarter) return {parent, index + 1};
    return {rows_[row].item, -1};
}

void OutlineView::showDrop(std::optional<DropPlace> place) {
    drop_ = std::move(place);
    viewport()->update();
}

// The list scrolls while something is held near its upper or lower edge.
void OutlineView::scrollForDrag(const QPoint& place) {
    constexpr int edge = 16, tick = 30;
    dragScroll_ = place.y() < edge ? -1 : place.y() >= viewport()->height() - edge ? 1 : 0;
    if (!dragScroll_)
        dragTimer_.stop();
    else if (!dragTimer_.isActive())
        dragTimer_.start(tick, this);
}

void OutlineView::timerEvent(QTimerEvent* event) {
    if (event->timerId() != dragTimer_.timerId()) return QAbstractScrollArea::timerEvent(event);
    verticalScrollBar()->setValue(verticalScrollBar()->value() + dragScroll_ * verticalScrollBar()->singleStep());
}

void OutlineView::dragEnterEvent(QDragEnterEvent* event) {
    dragMoveEvent(event);
    if (!event->isAccepted()) dragTimer_.stop(); // whoever refuses a drag is not told that it leaves
}

void OutlineView::dragMoveEvent(QDragMoveEvent* event) {
    if (!source_) return event->ignore();
    scrollForDrag(event->position().toPoint());
    DropPlace place = placeAt(event->position().toPoint());
    const DragOperation operation = source_->validateDrop(dragInfo(*event), place);
    showDrop(operation ? std::optional(place) : std::nullopt);
    answerDrag(*event, operation);
}

void OutlineView::dragLeaveEvent(QDragLeaveEvent*) {
    dragTimer_.stop();
    showDrop({});
}

void OutlineView::dropEvent(QDropEvent* event) {
    dragTimer_.stop();
    if (!source_) return event->ignore();
    DropPlace place = placeAt(event->position().toPoint());
    const DragInfo info = dragInfo(*event);
    const DragOperation operation = source_->validateDrop(info, place);
    const bool isAccepted = operation != DragNone && source_->acceptDrop(info, place);
    showDrop({});
    answerDrag(*event, isAccepted ? operation : DragNone);
}

} // namespace vela
