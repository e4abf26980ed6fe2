#pragma once

class QPoint;
class QString;
class QWidget;

namespace vela {

// Words beside the pointer while something is dragged over the view: what a drop would come to, or why there can be
// none. They outlast a drop that is refused, for a moment. Without a text they go.
void showDragHint(QWidget& view, const QPoint& place, const QString& text);

} // namespace vela
