#pragma once

#include "platform/composition/Patch.h"

namespace vela {

// Whether a boolean input turned on just now. Signals are on for one frame.
inline bool isFired(const Input<bool>& signal) {
    return signal.changed() && signal();
}

} // namespace vela
