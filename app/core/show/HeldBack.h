#pragma once

#include "app/core/show/Reach.h"

namespace vela {

// Whether a thing in the show may not reach that: the show has brought it along, and the user has not allowed it. What
// the user enters there is allowed by that, also if another show was refused it.
bool isHeldBackIn(const Ref<Show>& show, const Reach& reach);
// Says that a thing in the show was stored.
void wasStoredIn(const Ref<Show>& show, const Reach& reach);

} // namespace vela
