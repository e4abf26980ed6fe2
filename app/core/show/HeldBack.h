#pragma once

#include "app/core/show/Reach.h"

namespace vela {

// Whether a thing in the show may not reach that: the show has brought it along, and the user has not allowed it. Where
// nobody knows the show, all shows count.
bool isHeldBackIn(const Ref<Show>& show, const Reach& reach);
// Says that a thing in the show was stored. What the user has entered there is allowed by that, also if another show
// has brought it along.
void wasStoredIn(const Ref<Show>& show, const Reach& reach);

} // namespace vela
