#pragma once

#include "app/core/show/Reach.h"

namespace vela {

class HYCompositionTemplate;

// What a composition reaches beyond its show that loads pictures by itself, from any file or address. It is known by
// its name and content. Other compositions are harmless.
Reach pictureReachOf(HYCompositionTemplate& compositionTemplate);
// A show is stored with it. What the user has installed here is remembered, for when it comes back with that show.
void pictureReachWasStored(HYCompositionTemplate& compositionTemplate);

} // namespace vela
