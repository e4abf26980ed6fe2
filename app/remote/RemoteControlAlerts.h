#pragma once

#include "platform/object/Object.h"

namespace vela {

class HYDocument;

// What offers to switch remote control on. Main thread.

// Opens the web remote in the browser, at the show if there is one.
void openRemoteControlForSender(const Ref<HYDocument>& document);
// On a later turn, and without blocking anything.
void showAutomationMissingHTTPAccessWarning();

} // namespace vela
