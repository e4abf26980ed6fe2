#pragma once

#include "app/base/uikit/controls/kit/Form.h"

namespace vela {

class HYWriterOutputDestinationSettings;

// The rows that the settings panes of outputs share.

void addVideoChooser(Form& form, const HYWriterOutputDestinationSettings& settings, bool offersNone = false);
void addAudioChooser(Form& form, const HYWriterOutputDestinationSettings& settings);
// Whether the output starts and stops with the show. The form is bound to its settings.
FormRow& addShowOptions(Form& form);
QWidget* helpButton(const QString& topic);

} // namespace vela
