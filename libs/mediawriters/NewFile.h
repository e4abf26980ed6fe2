#pragma once

#include "platform/object/Result.h"

namespace vela {

// Makes an empty file where none is. The error says in words what stands in the way.
Result<void> createNewFile(const QString& path);

} // namespace vela
