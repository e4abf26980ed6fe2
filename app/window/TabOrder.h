#pragma once

#include <QList>

class QWidget;

namespace vela {

// The controls in the view that Tab stops at, as one reads them: column after column, and in each row after row. The
// toolkit's own order is that in which they were made, which moving a layer or opening a card upsets.
QList<QWidget*> tabStopsIn(const QWidget& view);

} // namespace vela
