#pragma once

#include "platform/ui/Menu.h"

namespace vela {

// What a user can do with a file from its context menu.
enum class HYFileAction { revealInFinder, moveToTrash, rename };

// Carries out file actions, for the rows and pictures that stand for files.
class HYContextMenuFileActionDelegate {
public:
    virtual ~HYContextMenuFileActionDelegate() = default;
    // The object is the file's URL or a list with its name; for renaming a list of the old name and the new one.
    virtual void handleFileAction(HYFileAction action, const QVariant& changeObject) = 0;
};

namespace HYContextMenuFactory {

// "Reveal in Files", "Move to Trash" and "Rename", as many as there are actions; with `usesSingleSelector` one action
// serves them all. The tag of each item is its HYFileAction.
Menu* newFileAction(QStringList selectors, bool usesSingleSelector, QWidget* parent = nullptr);

} // namespace HYContextMenuFactory

} // namespace vela
