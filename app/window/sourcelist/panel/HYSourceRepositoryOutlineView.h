#pragma once

#include "app/base/uikit/controls/tables/HYTableView.h"

namespace vela {

// The list of the sources panel. Its rows show the selection themselves.
class HYSourceRepositoryOutlineView : public HYTableView {
    Q_OBJECT
public:
    explicit HYSourceRepositoryOutlineView(QWidget* parent = nullptr);

    // What commands act on: while the context menu of a row is open the clicked items, else the selected ones.
    QList<Ref<Object>> targetItems() const;
    // The row on which the open context menu was asked for; -1 without one.
    int menuRow() const { return isMenuOnRow_ ? clickedRow() : -1; }

Q_SIGNALS:
    void dragEnded();

protected:
    void showSelectedRow(int row) override { scrollToRow(row); }
    void contextMenuEvent(QContextMenuEvent*) override;
    void dragLeaveEvent(QDragLeaveEvent*) override;
    void dropEvent(QDropEvent*) override;

private:
    bool isMenuOnRow_ = false; // which may have gone meanwhile
};

} // namespace vela
