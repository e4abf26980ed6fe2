#pragma once

#include "app/core/show/Reach.h"

namespace vela {

class HYCompositionTemplate;

// What a composition reaches beyond its show that loads pictures by itself, from any file or address. It is known by
// its name and content. For other compositions the target is empty.
Reach pictureReachOf(HYCompositionTemplate& compositionTemplate);

} // namespace vela
