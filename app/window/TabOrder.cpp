#include "app/window/TabOrder.h"

#include <QWidget>
#include <algorithm>

namespace vela {

namespace {

QList<QWidget*> childrenInReadingOrder(const QWidget& view) {
    QList<QWidget*> children = view.findChildren<QWidget*>(Qt::FindDirectChildrenOnly);
    children.removeIf([](QWidget* child) { return child->isWindow() || child->isHidden() || !child->isEnabled(); });
    std::ranges::stable_sort(children, {}, &QWidget::y);
    for (auto row = children.begin(); row != children.end();) {
        const int middle = (*row)->geometry().center().y();
        const auto below = std::find_if(row + 1, children.end(), [&](QWidget* child) { return child->y() > middle; });
        std::ranges::stable_sort(row, below, {}, &QWidget::x);
        row = below;
    }
    return children;
}

} // namespace

QList<QWidget*> tabStopsIn(const QWidget& view) {
    QList<QWidget*> stops;
    for (QWidget* child : childrenInReadingOrder(view)) {
        if ((child->focusPolicy() & Qt::TabFocus) && !child->focusProxy()) stops.append(child);
        stops += tabStopsIn(*child);
    }
    return stops;
}

} // namespace vela
