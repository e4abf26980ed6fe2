#pragma once

#include "platform/frames/PixelBuffer.h"

namespace vela {

// The fill's colours with the key's brightness as alpha, black being clear: premultiplied BGRA of the key's size, to
// which the fill is stretched. Mixers and graphics machines send the fill as it looks over black, so it is multiplied
// by the key already; else `multipliesFill` does it. Null unless both are '2vuy'.
PixelBufferRef HYAlphaCompositingShader(const PixelBuffer& key, const PixelBuffer& fill, bool invertKeyMatte,
                                        bool multipliesFill);

} // namespace vela
