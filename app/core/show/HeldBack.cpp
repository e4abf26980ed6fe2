#include "app/core/show/HeldBack.h"

namespace vela {

bool isHeldBackIn(const Ref<Show>& show, const Reach& reach) {
    if (!reach.isHeldBack()) return false;
    if (!show || Reach::heldBackIn(*show).contains(reach)) return true;
    Reach::allow({reach});
    return false;
}

void wasStoredIn(const Ref<Show>& show, const Reach& reach) {
    if (!isHeldBackIn(show, reach)) reach.wasStored();
}

} // namespace vela
