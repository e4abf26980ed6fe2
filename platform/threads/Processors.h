#pragma once

namespace vela {

// How many processors this program may use: fewer than the machine has when somebody has bound it to some of them, as
// `taskset` and containers do. At least 1.
int processorCount();

} // namespace vela
