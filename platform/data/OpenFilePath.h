#pragma once

#include <QString>

namespace vela {

// Where an open file or folder lies now, as the system knows without asking its disk. Empty when it was deleted, and
// when its disk was pulled out.
QString openFilePath(int descriptor);
// Whether its disk is still there.
bool isDiskOfOpenFileThere(int descriptor);

} // namespace vela
