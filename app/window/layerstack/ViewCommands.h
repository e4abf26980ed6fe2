#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

class QWidget;

// What the rows of layers, variants and sets share. Main thread.

namespace vela {

class HYVideoLayerSetting;
class Menu;
class MenuItem;
class Show;

// Calls the member of the owner, or the function with it, unless the owner has gone by then.
template <typename T, typename Function> Block whileAlive(T* owner, Function function) {
    return [weak = weakOf(owner), function] {
        if (const auto alive = weak.lock()) std::invoke(function, *alive);
    };
}

// Runs the block on the main thread after each change, whichever thread has made it.
[[nodiscard]] Token observeOnMain(Object& subject, const QString& keyPath, Block block);

// Names the step of undo that is being made, if a change has begun one.
void nameUndoStep(const Weak<Show>& show, const QString& name);

// A menu that goes when it is closed.
Menu* newContextMenu(QWidget* parent);
MenuItem* addCommand(Menu& menu, const QString& title, Block command, bool isEnabled = true);
MenuItem* addCopyCommand(Menu& menu, const QString& title, const QString& text);
// Copying the variant's attributes, and pasting into it or into all of its layer.
void addAttributeCommands(Menu& menu, const Ref<HYVideoLayerSetting>& setting);

} // namespace vela
