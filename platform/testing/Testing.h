// Help for tests that need the main event loop.
#pragma once

#include <functional>

namespace vela::testing {

// Serves the main event loop until `condition` holds; false when it does not within the time.
bool spinUntil(const std::function<bool()>& condition, int milliseconds = 5000);

} // namespace vela::testing
