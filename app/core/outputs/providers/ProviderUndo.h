#pragma once

#include "app/core/show/Show.h"
#include "app/core/undo/DocumentUndo.h"

namespace vela {

// Runs `change`, which makes a choice of a video or audio provider, as one step of its show's undo; as none when the
// choice stays the same. Where undo may make the provider's owner anew, `registersUndo` finds the present provider.
template <class Provider>
void changeProviderWithUndo(Provider& provider, const QString& actionName, const std::function<void()>& change) {
    const QVariantMap before = provider.dictionaryRepresentation();
    const auto show = provider.document();
    if (!show) return change();
    {
        const UndoDisabled undoDisabled(show->undo); // what follows from the choice, such as a size, follows again
        change();
    }
    const auto undoManager = show->undo->undoManager();
    if (!undoManager || provider.dictionaryRepresentation() == before) return;
    const auto takeBack = [before](Provider& present) {
        present.changeWithUndo([&] { present.restoreWithDictionary(before); });
    };
    if (provider.registersUndo)
        provider.registersUndo(takeBack);
    else
        undoManager->registerUndo(refOf(&provider), takeBack, "choice");
    undoManager->setActionName(actionName);
}

} // namespace vela
