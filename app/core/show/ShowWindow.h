#pragma once

#include "app/core/show/Show.h"
#include "app/core/show/ShowAttachment.h"
#include "platform/ui/Actions.h"

namespace vela {

// Who answers the main menu in windows of the show that stand by themselves: the same as in its main window, or the
// show alone where none is made. Null for a bare show.
inline Responder* responderBesideMainWindow(const Ref<Show>& show) {
    const auto windows = show ? show->attachment<Responder>() : nullptr;
    return windows ? windows.get() : dynamic_cast<Responder*>(show.get());
}

// Makes a window one of the show's, although it stands by itself: its hot keys and the main menu work there, too.
// Panels and popovers that are children of another window of the show need nothing.
inline void giveWindow(const Ref<Show>& show, QWidget* window) {
    if (Responder* responder = responderBesideMainWindow(show)) responder->setWidget(window);
}

} // namespace vela
