#pragma once

#include <QVariantMap>

namespace vela {

// Older compositions use two patches that newer systems lack. Whether this is such a system.
bool needsPatchReplacement();
// The composition with the system's own plug-ins in their place, at any depth.
QVariantMap replacePatches(QVariantMap compositionDictionary);

} // namespace vela
