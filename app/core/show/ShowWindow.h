#pragma once

#include "app/core/show/Show.h"
#include "platform/ui/Actions.h"

namespace vela {

// Makes a window one of the show's, although it stands by itself: its hot keys and the main menu work there, too.
// Panels and popovers that are children of another window of the show need nothing.
inline void giveWindow(const Ref<Show>& show, QWidget* window) {
    if (auto* document = dynamic_cast<Responder*>(show.get())) document->setWidget(window);
}

} // namespace vela
