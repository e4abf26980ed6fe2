#include "app/window/sourcelist/panel/HYSourceRepositoryOutlineView.h"

#include "app/base/uikit/controls/HYTheme.h"

namespace vela {

HYSourceRepositoryOutlineView::HYSourceRepositoryOutlineView(QWidget* parent) : HYTableView(parent) {
    setIndentation(0);
    setDrawsSelection(false);
    setAccessibleName(tr("Sources"));
    QPalette colors = palette();
    colors.setColor(QPalette::AlternateBase, themeFor(this).sourceRepositoryBackgroundColor);
    viewport()->setPalette(colors);
    viewport()->setBackgroundRole(QPalette::AlternateBase);
}

QList<Ref<Object>> HYSourceRepositoryOutlineView::targetItems() const {
    return isMenuOnRow_ ? clickedItems() : selectedItems();
}

void HYSourceRepositoryOutlineView::contextMenuEvent(QContextMenuEvent* event) {
    const QPointer self(this);
    isMenuOnRow_ = rowForMenu(*event) >= 0;
    HYTableView::contextMenuEvent(event);
    if (self) isMenuOnRow_ = false;
}

void HYSourceRepositoryOutlineView::dragLeaveEvent(QDragLeaveEvent* event) {
    HYTableView::dragLeaveEvent(event);
    Q_EMIT dragEnded();
}

void HYSourceRepositoryOutlineView::dropEvent(QDropEvent* event) {
    HYTableView::dropEvent(event);
    Q_EMIT dragEnded();
}

} // namespace vela
