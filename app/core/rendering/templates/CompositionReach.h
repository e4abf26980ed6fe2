#pragma once

#include "app/core/show/Reach.h"

namespace vela {

class HYCompositionTemplate;

// What a composition reaches beyond its show by itself. It is known by its name and content.
struct CompositionReach {
    Reach pictures; // those that it loads, from any file or address
    Reach clicks;   // in web pages, where the user may be signed in

    static CompositionReach of(HYCompositionTemplate& compositionTemplate);
    QList<Reach> all() const { return {pictures, clicks}; }
};

// Installed compositions may. Another one may only if its content tells of clicks, so that the user was asked.
bool mayClickInPages(HYCompositionTemplate& compositionTemplate);
// A show is stored with it. What the user has installed here is remembered, for when it comes back with that show.
void compositionReachWasStored(HYCompositionTemplate& compositionTemplate);

} // namespace vela
