#pragma once

#include "platform/object/Result.h"

namespace vela {

// Makes a plain movie of one that was being recorded when its program ended, up to the last fragment that is whole. One
// that is complete, or ended before it had begun, stays as it is, and the answer is false. Nobody may record it any
// more.
Result<bool> completeCutOffMovie(const QString& path);
// Whether a movie still has the form in which it is recorded.
bool isInFragments(const QString& path);

} // namespace vela
