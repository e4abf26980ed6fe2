#include "platform/ui/ToolTips.h"

#include <QAbstractItemView>
#include <QGuiApplication>
#include <QHelpEvent>
#include <QMenu>
#include <QToolTip>
#include <QWindow>

namespace vela {

void showToolTip(const QPoint& globalPlace, const QString& text, QWidget& owner, const QRect& near, int milliseconds) {
    constexpr int longLine = 60;
    const bool isShort = text.size() <= longLine && !Qt::mightBeRichText(text);
    const QString shown = isShort ? text : "<qt>" + text.toHtmlEscaped().replace('\n', "<br>");
    QToolTip::showText(globalPlace, shown, &owner, near, milliseconds);
    for (QWindow* window : QGuiApplication::topLevelWindows())
        if (window->type() == Qt::ToolTip) window->setFlag(Qt::WindowTransparentForInput);
}

bool showGivenToolTip(QWidget& widget, const QHelpEvent& event) {
    const auto* menu = qobject_cast<const QMenu*>(&widget);
    const auto* view = qobject_cast<const QAbstractItemView*>(widget.parentWidget());
    const QAction* item = menu ? menu->actionAt(event.pos()) : nullptr;
    const QModelIndex row = view && view->viewport() == &widget ? view->indexAt(event.pos()) : QModelIndex();
    QString text = row.data(Qt::ToolTipRole).toString();
    // Without a tip of its own an item answers its title. So the toolkit shows the rest.
    if (item && menu->toolTipsVisible() && Qt::mightBeRichText(item->toolTip())) text = item->toolTip();
    if (text.isEmpty()) text = widget.toolTip();
    if (text.isEmpty()) return false;
    showToolTip(event.globalPos(), text, widget, row.isValid() ? view->visualRect(row) : QRect());
    return true;
}

} // namespace vela
