#include "app/window/sourcelist/UndoNames.h"

#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"

namespace vela {

void nameUndoAction(const Show& show, const QString& name, qsizetype count) {
    if (const auto manager = show.undoManager()) manager->setActionName(count < 2 ? name : name + u's');
}

} // namespace vela
