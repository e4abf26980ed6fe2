#pragma once

#include "platform/object/Result.h"

namespace vela {

// Why a file cannot be made or written any further, in words for users. `reason` is an errno.
Error diskError(int reason, const QString& path);

} // namespace vela
