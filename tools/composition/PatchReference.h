#pragma once

#include <QString>

namespace vela {

// The reference in docs/patches.md: every patch with its ports and an example, and what formulas know.
QString patchReference();
// The page with the reference between its two marks replaced; empty without them.
QString withPatchReference(const QString& page);

} // namespace vela
