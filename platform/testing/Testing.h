// Help for tests that need the main event loop.
#pragma once

#include <functional>
#include <memory>

class QApplication;

namespace vela::testing {

// Serves the main event loop until `condition` holds; false when it does not within the time.
bool spinUntil(const std::function<bool()>& condition, int milliseconds = 5000);

// The application around the tests. A test program may define this function itself to have one of another class.
std::unique_ptr<QApplication> makeApplication(int& argc, char** argv);

} // namespace vela::testing
