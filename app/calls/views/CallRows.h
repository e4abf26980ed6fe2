#pragma once

#include "controls/kit/Form.h"

namespace vela {

// The rows that the panes of calls share. The form is bound to whoever has the keys "call" and "callID".

// The id, and the buttons that copy the guest's link and make a new one.
void addLinkRows(Form& form, ViewController& controller, const Weak<Object>& idHolder);
void addCallStatus(Form& form);
// Seen while a partner is connected.
void addCallFigures(Form& form);

} // namespace vela
