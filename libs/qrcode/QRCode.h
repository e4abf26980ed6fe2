#pragma once

#include "platform/frames/PixelBuffer.h"

namespace vela {

// How much of a code may be covered.
enum class QRCorrection { Low, Medium, Standard, High };

// One pixel for each module, with the light border that readers need. Null for what is empty or too long.
PixelBufferRef qrCode(const QString& message, QRCorrection correction);

} // namespace vela
