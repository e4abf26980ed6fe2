#pragma once

#include <functional>

namespace vela {

// While one lives, the turns of the main event loop don't end for undo managers: all that a drag changes on its way is
// one step. Main thread.
class UndoTurnHold {
public:
    UndoTurnHold();
    ~UndoTurnHold();
    UndoTurnHold(const UndoTurnHold&) = delete;

    // For undo managers: runs the block at once, or as soon as nobody holds the turns any more.
    static void whenReleased(std::function<void()> block);
};

} // namespace vela
