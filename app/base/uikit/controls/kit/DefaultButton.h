#pragma once

#include "platform/ui/Button.h"

namespace vela {

// The blue button that does what a window is there for. It is named after its action.
Button* defaultButton(const QString& title, const QString& action);

} // namespace vela
