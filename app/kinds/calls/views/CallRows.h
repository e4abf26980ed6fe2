#pragma once

#include "app/base/uikit/controls/kit/Form.h"

namespace vela {

// The rows that the panes of calls share. The form is bound to whoever has the keys "call" and "callID".

// The id, and buttons for "copyLink:" and "renewLink:", which the pane answers with the next two.
void addLinkRows(Form& form);
void copyLink(const Object& idHolder);
void renewLink(Object& idHolder);
void addCallStatus(Form& form);
// Of a partner who is connected. They keep their room without one: who comes or goes by himself moves no control.
void addCallFigures(Form& form);

} // namespace vela
