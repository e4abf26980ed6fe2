#pragma once

#include "platform/composition/Patch.h"

namespace vela {

// Tells the system's log on which time a patch runs: its own or, with the kind of value that "_time" has, the frame's.
void logPatchTime(const Patch& patch, const Execution& frame, const QString& what);

} // namespace vela
