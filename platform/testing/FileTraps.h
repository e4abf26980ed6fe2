#pragma once

#include <string>

namespace vela::testing {

// From now on the test ends when what the event loop runs on the main thread touches a file below the folder by itself,
// and not through `platform/data/FileLooks.h`. What the test itself does there is free.
void trapFilesBelow(const std::string& folder);

} // namespace vela::testing
