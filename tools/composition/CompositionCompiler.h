#pragma once

#include "object/Result.h"

namespace vela {

// Turns an author's JSON (docs/compositions.md) into the root dictionary of a composition. An error names file and
// line.
Result<QVariantMap> compileComposition(const QString& path);

} // namespace vela
