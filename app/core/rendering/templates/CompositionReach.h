#pragma once

#include "app/core/show/Reach.h"

namespace vela {

class HYCompositionTemplate;
class HYRenderer;

// What a composition reaches beyond its show by itself. It is known by its name and content.
struct CompositionReach {
    Reach pictures; // those that it loads, from any file or address
    Reach clicks;   // in web pages, where the user may be signed in
    Reach accounts; // those that are chosen for it, with their tokens: a show that was handed on names them, too

    static CompositionReach of(HYCompositionTemplate& compositionTemplate);
    QList<Reach> all() const { return {pictures, clicks, accounts}; }
};

// The addresses in those values of an installed composition that say where it loads pictures from. Those that it has by
// itself don't count.
QList<Reach> picturesNamedIn(const Ref<HYCompositionTemplate>& compositionTemplate, const QVariantMap& inputValues);
// Whether a show has brought along one of those that it has now, and the user has yet to allow it.
bool arePicturesHeldBack(const HYRenderer& renderer);

// Installed compositions may. Another one may only if its content tells of clicks, so that the user was asked.
bool mayClickInPages(HYCompositionTemplate& compositionTemplate);
bool mayUseAccounts(HYCompositionTemplate& compositionTemplate);
// A show is stored with it. What the user has installed here is remembered, for when it comes back with that show.
void compositionReachWasStored(HYCompositionTemplate& compositionTemplate);

} // namespace vela
