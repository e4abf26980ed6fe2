#pragma once

#include "platform/threads/Queue.h"
#include "platform/ui/WindowController.h"

class QTreeWidget;
class QTreeWidgetItem;

namespace vela {

// A window with figures above a tree of rows, which are read anew twice a second while it is seen.
class MonitorWindow : public WindowController {
public:
    void showWindow() override;
    // Reads all figures, and the name of the show for the title.
    virtual void update() = 0;

protected:
    // A cell with a number in this role shows it as a bar; 10 is all the time that there is.
    static constexpr int LoadRole = Qt::UserRole, KeyRole = Qt::UserRole + 1;
    // `top` is taken over.
    QWidget* makeWindow(QWidget* top, const QList<std::pair<QString, int>>& columns);
    void windowWillClose() override { timer_.cancel(); }

    // Makes the rows below `parent` those with these keys. Rows that stay keep whether they are open or selected.
    static void setRows(QTreeWidgetItem& parent, const QStringList& keys);

    QTreeWidget* outlineView = nullptr;

private:
    Timer timer_;
};

} // namespace vela
