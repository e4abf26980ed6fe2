#pragma once

#include <memory>

namespace vela {

// Keeps Qt's own classes from waiting for files whose volume does not answer: to them such files are missing, on the
// main thread and where a file panel reads its folders. For what `FileLooks.h` can't reach, such as whatever the user
// types and clicks in a file panel. It lasts as long as what is returned.
[[nodiscard]] std::shared_ptr<void> keepQtFromSilentFiles();

} // namespace vela
