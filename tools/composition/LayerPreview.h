#pragma once

#include "platform/composition/Composition.h"

namespace vela {

// The picture by which lists show a layer, as a PNG file: what it draws in a preview, with examples in place of its
// sources. Empty when it draws nothing.
QByteArray layerPreview(const CompositionRef& layer);

} // namespace vela
