#pragma once

#include "platform/object/Result.h"

namespace vela {

// Makes a plain movie of one that was being recorded when its program ended, up to the last fragment that is whole. A
// movie that is complete stays as it is, and the answer is false. Fails when nothing of it can be played,
// and with EBUSY while somebody still records it.
Result<bool> completeCutOffMovie(const QString& path);

} // namespace vela
