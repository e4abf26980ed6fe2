#include "HYLayerSettingContainerView.h"

#include "HYLayerEntryBackgroundView.h"
#include "HYLayerSettingViewController.h"
#include "RowDrag.h"
#include "app/core/layers/HYVideoLayer.h"

#include <QDragEnterEvent>

namespace vela {

constexpr int rowHeight = HYLayerEntryBackgroundView::variantHeight;

HYLayerSettingContainerView::HYLayerSettingContainerView(const Ref<HYVideoLayer>& layer,
                                                         std::function<void()> wantsSelection, QWidget* parent)
    : QWidget(parent), layer_(layer), wantsSelection_(std::move(wantsSelection)) {}

void HYLayerSettingContainerView::adjustToNewSettingSituation() {
    const auto layer = layer_.lock();
    if (!layer) return;
    QList<Row> rows;
    for (const auto& setting : layer->settings()) {
        Row row = viewControllerForSetting(setting);
        if (!row) {
            row = make<HYLayerSettingViewController>(setting, [self = QPointer(this), setting] {
                if (self) self->select(setting);
            });
            row->view()->setParent(this);
        }
        rows.append(row);
    }
    rows_ = rows;
    adjustSubviewFrames();
}

HYLayerSettingContainerView::Row
HYLayerSettingContainerView::viewControllerForSetting(const Ref<HYVideoLayerSetting>& setting) const {
    const auto found = std::ranges::find(rows_, setting, [](const Row& row) { return row->setting; });
    return found == rows_.end() ? nullptr : *found;
}

HYLayerSettingContainerView::Row HYLayerSettingContainerView::viewControllerAtPoint(const QPoint& point) const {
    return rect().contains(point) ? rows_.value(point.y() / rowHeight) : nullptr;
}

void HYLayerSettingContainerView::adjustSubviewFrames() {
    int y = 0;
    for (int i = 0; i < rows_.size(); ++i) {
        if (i == gapToHighlightForDrag_) y += rowHeight;
        QWidget* view = rows_[i]->view();
        view->setVisible(rows_[i] != draggingItem_);
        if (rows_[i] == draggingItem_) continue;
        view->setGeometry(0, y, width(), rowHeight);
        y += rowHeight;
    }
}

void HYLayerSettingContainerView::select(const Ref<HYVideoLayerSetting>& setting) {
    const auto layer = layer_.lock();
    if (layer && layer->editSetting() != setting) layer->settingsController->setSelectedObjects({setting});
    wantsSelection_();
}

// ---- The mouse

void HYLayerSettingContainerView::mousePressEvent(QMouseEvent* event) {
    lastMouseDownPoint_.reset();
    const Row row = viewControllerAtPoint(event->position().toPoint());
    if (!row || event->button() != Qt::LeftButton) return;
    lastMouseDownPoint_ = event->position();
    select(row->setting);
}

void HYLayerSettingContainerView::mouseDoubleClickEvent(QMouseEvent* event) {
    const Row row = viewControllerAtPoint(event->position().toPoint());
    if (row && event->button() == Qt::LeftButton) row->editSettingName();
}

void HYLayerSettingContainerView::mouseMoveEvent(QMouseEvent* event) {
    if (!lastMouseDownPoint_ || !(event->buttons() & Qt::LeftButton) || rows_.size() < 2) return;
    const QPointF way = event->position() - *lastMouseDownPoint_;
    if (std::max(std::abs(way.x()), std::abs(way.y())) <= 6) return;
    const QPoint start = std::exchange(lastMouseDownPoint_, std::nullopt)->toPoint();
    const Row row = viewControllerAtPoint(start);
    if (!row) return;
    const QPixmap picture = dragImage(*row->view());
    const QPoint hotSpot = start - row->view()->pos();
    const QPointer self(this); // the layer may be removed meanwhile
    beginDrag(row);
    runDrag(window(), {{{HYLayerSettingPasteboardType, QVariantMap{{previousIndexKey, rows_.indexOf(row)}}}}}, DragMove,
            picture, hotSpot);
    if (self) endDrag();
}

// ---- Dragging

void HYLayerSettingContainerView::beginDrag(const Row& row) {
    draggingItem_ = row;
    setAcceptDrops(true);
    highlightGapForDrag(int(rows_.indexOf(row)));
}

void HYLayerSettingContainerView::endDrag() {
    draggingItem_ = nullptr;
    setAcceptDrops(false);
    highlightGapForDrag(-1);
}

void HYLayerSettingContainerView::highlightGapForDrag(int gap) {
    gapToHighlightForDrag_ = gap;
    adjustSubviewFrames();
}

// The line below the pointer is the one to be taken. The dragged one keeps its place in the counting.
int HYLayerSettingContainerView::gapIndexForPoint(const QPoint& point) const {
    const int line = std::clamp(point.y() / rowHeight, 0, int(rows_.size()) - 1);
    return line > rows_.indexOf(draggingItem_) ? line + 1 : line;
}

void HYLayerSettingContainerView::dragEnterEvent(QDragEnterEvent* event) {
    dragMoveEvent(event);
}

void HYLayerSettingContainerView::dragMoveEvent(QDragMoveEvent* event) {
    const bool isOwn = rows_.contains(draggingItem_) && hasDragType(*event->mimeData(), HYLayerSettingPasteboardType);
    if (isOwn) highlightGapForDrag(gapIndexForPoint(event->position().toPoint()));
    answerDrag(*event, isOwn ? DragMove : DragNone);
}

// The variant is looked up anew: remote control may have changed the list since the drag began.
void HYLayerSettingContainerView::dropEvent(QDropEvent* event) {
    const auto layer = layer_.lock();
    const int from = int(rows_.indexOf(draggingItem_));
    if (layer && from >= 0) layer->rearrangeSettings(from, gapIndexForPoint(event->position().toPoint()));
    answerDrag(*event, layer && from >= 0 ? DragMove : DragNone);
    endDrag();
}

} // namespace vela
