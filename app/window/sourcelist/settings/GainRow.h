#pragma once

#include "app/base/uikit/values/HYAudioMeterValues.h"
#include "platform/object/Object.h"

namespace vela {

class AudibleSource;
class Form;
class FormRow;

// A check box for the source's gain, and its fader over the meter of what it sends to the program mix. A drag is heard
// at once and is one step of undo.
// Its meter moves while the source is not on air, too.
FormRow& addGainRow(Form& form, const Ref<AudibleSource>& source);

// For a meter that shows the level at the source's own gain, whatever a mix makes of it.
HYAudioMeterValues atOwnGain(HYAudioMeterValues values);

} // namespace vela
