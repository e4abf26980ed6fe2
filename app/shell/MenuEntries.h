#pragma once

#include <QList>
#include <QString>

namespace vela {

// An item of the main menu. Whoever brings an action brings its entry, in the same file:
//
//     static const bool added = addMenuEntry({"Window", 30, "Network Statistics", "showNetworkStats:"});
struct MenuEntry {
    QString menu;  // "File"; "File/Import" for a submenu
    int place = 0; // entries stand in this order; a separator divides those of different tens
    QString title;
    QString action;   // answered by the focused view, its window, the document or the application
    QString key = {}; // "Ctrl+S"
    int tag = 0;
};

bool addMenuEntry(const MenuEntry& entry);
// In the order in which they stand.
QList<MenuEntry> menuEntries();

} // namespace vela
