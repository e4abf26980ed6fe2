#include "platform/object/UndoTurnHold.h"

#include <utility>
#include <vector>

namespace vela {

static int holds = 0;
static std::vector<std::function<void()>> waiting;

UndoTurnHold::UndoTurnHold() {
    ++holds;
}

UndoTurnHold::~UndoTurnHold() {
    if (--holds > 0) return;
    for (const auto& block : std::exchange(waiting, {})) block();
}

void UndoTurnHold::whenReleased(std::function<void()> block) {
    if (holds == 0) return block();
    waiting.push_back(std::move(block));
}

} // namespace vela
