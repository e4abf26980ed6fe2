#pragma once

#include "platform/ui/Actions.h"

#include <QList>

namespace vela {

// An item of the main menu. Whoever brings an action brings its entry, in the same file:
//
//     static const bool added = addMenuEntry({"Window", 30, "Network Status", "showNetworkStats:"}, [](auto&) { ... });
//
// An entry whose action nobody answers is disabled.
struct MenuEntry {
    QString menu;  // "File"; "File/Import" for a submenu. A new one stands before "Window"
    int place = 0; // entries stand in this order; a separator divides those of different tens
    QString title;
    QString action;   // answered by the focused view, its window, the document or the application
    QString key = {}; // "Ctrl+S"
    int tag = 0;
    bool repeats = false;          // while its key is held down: only for what steps, as Undo does
    bool (*isOffered)() = nullptr; // asked once, when the menu is made; always offered without it
};

bool addMenuEntry(const MenuEntry& entry);
// Brings the application's answer, too.
bool addMenuEntry(const MenuEntry& entry, Responder::Run run, Responder::Validate validate = {});
// In the order in which they stand.
QList<MenuEntry> menuEntries();

// What the application answers when nobody nearer to the user does. The latest answer to an action counts.
bool addApplicationAction(const QString& action, Responder::Run run, Responder::Validate validate = {});

} // namespace vela
