#include "app/base/shell/MenuEntries.h"
#include "platform/ui/Actions.h"
#include "platform/ui/Menu.h"

#include <QWidget>

// The menu "Edit", and its last resort. A focused text field is asked first, then lists and documents.

namespace vela {

namespace {

// Views of the toolkit have some of these functions as slots: tables select all, for one.
bool canPerform(const char* slot) {
    const QWidget* view = Actions::focusedView();
    return view && view->metaObject()->indexOfSlot(slot) >= 0;
}

const bool entries = [] {
    struct Command {
        int place;
        const char *title, *key, *slot;
        bool repeats = false;
    };
    for (const auto& [place, title, key, slot, repeats] : std::initializer_list<Command>{
             {10, "Undo", "Ctrl+Z", "undo", true},
             {11, "Redo", "Ctrl+Shift+Z", "redo", true},
             {20, "Cut", "Ctrl+X", "cut"},
             {21, "Copy", "Ctrl+C", "copy"},
             {22, "Paste", "Ctrl+V", "paste"},
             {23, "Select All", "Ctrl+A", "selectAll"},
         }) {
        const QByteArray signature = QByteArray(slot) + "()";
        addMenuEntry(
            {"Edit", place, title, QString(slot) + ':', key, 0, repeats},
            [slot](const ActionSender&) { QMetaObject::invokeMethod(Actions::focusedView(), slot); },
            [signature](MenuItem&) { return canPerform(signature); });
    }
    return true;
}();

} // namespace

} // namespace vela
