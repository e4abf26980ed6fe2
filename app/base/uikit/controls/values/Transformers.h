#pragma once

#include "platform/ui/ValueTransformer.h"

#include <QSizeF>

namespace vela {

// The transformers of this folder are registered by their names when the library is loaded:
//
// NMLastComponentStringTransformer      a path's last part
// NMStringPathToIconTransformer         the icon of an existing file, 16 points
// HYCenteredAttributedStringTransformer centred text, as HTML
// HYIsNullValueTransformer, HYIsNotNullValueTransformer
// HYUserFavoriteToToolTipValueTransformer
// HYLinearToQuadraticValueTransformer   a slider's position to a volume
// HYStringInParanthesisTransformer
// HYLiveStateToActivityDotValueTransformer
// HYTallyStateToColorTransformer, HYTallyStateToImageTransformer

// Between a composition's unit, half the width or height of the video, and whole pixels.
namespace HYOffsetAndScalingValueTransformer {
ValueTransformer transformerForSize(const QSizeF& size, bool y, float offset = 0);
}

} // namespace vela
