#pragma once

#include "platform/object/Object.h"

namespace vela {

class AudibleSource;
class Form;
class FormRow;

// A check box for the source's gain, and its fader over the meter of what it sends to the program mix. A drag is heard
// at once and is one step of undo.
FormRow& addGainRow(Form& form, const Ref<AudibleSource>& source);

} // namespace vela
