#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

// For an editor that may open a panel while one of its controls is calling: the selection can change meanwhile. The
// editor and its row last until the turn after the token has gone.
[[nodiscard]] inline Token stayAlive(const Ref<Object>& editor) {
    return Token([editor] { Queue::main().async([editor] {}); });
}

} // namespace vela
