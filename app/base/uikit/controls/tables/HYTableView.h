#pragma once

#include "platform/ui/OutlineView.h"

namespace vela {

// A click with the control key is a right click here, except in lists that select several rows: there it adds a row, as
// users of this system expect.
class HYControlClickableOutlineView : public OutlineView {
    Q_OBJECT
public:
    using OutlineView::OutlineView;

protected:
    void mousePressEvent(QMouseEvent*) override;
};

// Tables are outlines with one level.
using HYControlClickableTableView = HYControlClickableOutlineView;

// A list that scrolls only when told or by the user, not to follow its selection. The row of an open context menu has a
// frame.
class HYTableView : public HYControlClickableOutlineView {
    Q_OBJECT
public:
    using HYControlClickableOutlineView::HYControlClickableOutlineView;

protected:
    void showSelectedRow(int) override {}
    void contextMenuEvent(QContextMenuEvent*) override;
};

} // namespace vela
