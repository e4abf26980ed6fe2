#include "app/window/sourcelist/panel/HYSourceRepositoryFilterTableView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/sources/HYSource.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryCellView.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryFilterCellView.h"
#include "platform/ui/Button.h"
#include "platform/ui/DragAndDrop.h"

namespace vela {

namespace {
const QString filterRowsType = QStringLiteral("FilterRows");
}

HYSourceRepositoryFilterTableView::HYSourceRepositoryFilterTableView(HYSourceRepositoryCellView& cell, QWidget* parent)
    : QWidget(parent), cell_(cell) {}

// Rows stay, since the popover of a filter points at one.
void HYSourceRepositoryFilterTableView::setFilters(const QList<Ref<HYFilter>>& filters) {
    for (int index = int(rows_.size()); index < filters.size(); ++index) {
        auto* row = new HYSourceRepositoryFilterCellView(this);
        connect(row->settingsButton, &Button::clicked, this, [this, index] { configureFilter(index); });
        connect(row->removeButton, &Button::clicked, this, [this, index] { removeFilter(index); });
        rows_.append(row);
    }
    for (int index = 0; index < rows_.size(); ++index) {
        const auto filterTemplate = index < filters.size() ? filters[index]->compositionTemplate() : nullptr;
        rows_[index]->setTitle(filterTemplate ? filterTemplate->name() : QString());
        rows_[index]->setVisible(index < filters.size());
    }
    layOut();
}

void HYSourceRepositoryFilterTableView::layOut() {
    for (int index = 0; index < rows_.size(); ++index)
        rows_[index]->setGeometry(0, index * rowHeight, width(), rowHeight);
}

void HYSourceRepositoryFilterTableView::configureFilter(int index) {
    if (const auto delegate = cell_.source() ? cell_.delegate.lock() : nullptr)
        delegate->cellViewConfigureFilter(cell_, index, rows_[index]->settingsButton);
}

void HYSourceRepositoryFilterTableView::removeFilter(int index) {
    if (const auto delegate = cell_.source() ? cell_.delegate.lock() : nullptr)
        delegate->cellViewRemoveFilter(cell_, index);
}

void HYSourceRepositoryFilterTableView::contextMenuEvent(QContextMenuEvent* event) {
    const auto filter = filterAt(event->pos().y() / rowHeight);
    if (!filter) return;
    const auto handler = [self = QPointer(this), filter](std::function<void(int)> run) {
        return [=](MenuItem&) { // the card may show another source by now, and others change its filters
            if (const int index = self ? self->indexOf(filter) : -1; index >= 0) run(index);
        };
    };
    Menu menu;
    menu.addItem("Configure Filter…")->setHandler(handler([this](int index) { configureFilter(index); }));
    menu.addItem("Remove Filter")->setHandler(handler([this](int index) { removeFilter(index); }));
    menu.addSeparator();
    menu.addItem("Copy Filter's API Endpoint")->setHandler(handler([this](int index) {
        if (const auto delegate = cell_.delegate.lock()) delegate->cellViewCopyFiltersAPIEndpoint(cell_, index);
    }));
    menu.exec(event->globalPos());
}

Ref<HYFilter> HYSourceRepositoryFilterTableView::filterAt(int index) const {
    return cell_.source() ? cell_.source()->filters().value(index) : nullptr;
}

int HYSourceRepositoryFilterTableView::indexOf(const Ref<HYFilter>& filter) const {
    return cell_.source() ? int(cell_.source()->filters().indexOf(filter)) : -1;
}

// ---- Reordering

void HYSourceRepositoryFilterTableView::mousePressEvent(QMouseEvent* event) {
    pressed_ = event->position().toPoint();
    event->ignore(); // the source is selected
}

void HYSourceRepositoryFilterTableView::mouseMoveEvent(QMouseEvent* event) {
    if (height() == rowHeight || !(event->buttons() & Qt::LeftButton)) return event->ignore();
    const int index = pressed_.y() / rowHeight;
    if ((event->position().toPoint() - pressed_).manhattanLength() < QApplication::startDragDistance()) return;
    dragged_ = index < rows_.size() ? filterAt(index) : nullptr;
    if (dragged_.expired()) return;
    const QPointer self(this);
    setAcceptDrops(true); // only its own
    runDrag(this, {{{filterRowsType, true}}}, DragMove, rows_[index]->grab(), pressed_ - rows_[index]->pos());
    if (self) setAcceptDrops(false);
}

void HYSourceRepositoryFilterTableView::showGap(int gap) {
    dropGap_ = gap;
    update();
}

void HYSourceRepositoryFilterTableView::dragEnterEvent(QDragEnterEvent* event) {
    dragMoveEvent(event);
}

void HYSourceRepositoryFilterTableView::dragMoveEvent(QDragMoveEvent* event) {
    showGap(qRound(event->position().y() / rowHeight));
    answerDrag(*event, DragMove);
}

void HYSourceRepositoryFilterTableView::dragLeaveEvent(QDragLeaveEvent*) {
    showGap(-1);
}

void HYSourceRepositoryFilterTableView::dropEvent(QDropEvent* event) {
    const int from = indexOf(dragged_.lock());
    const int gap = qRound(event->position().y() / rowHeight);
    showGap(-1);
    if (const auto delegate = from >= 0 ? cell_.delegate.lock() : nullptr)
        delegate->cellViewMoveFilter(cell_, from, from < gap ? gap - 1 : gap);
    answerDrag(*event, DragMove);
}

void HYSourceRepositoryFilterTableView::paintEvent(QPaintEvent*) {
    if (dropGap_ < 0) return;
    QPainter(this).fillRect(0, std::clamp(dropGap_ * rowHeight - 1, 0, height() - 2), width(), 2,
                            themeFor(this).selectionColor.lighter(150));
}

} // namespace vela
