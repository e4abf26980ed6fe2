#pragma once

#include "app/core/audio/mixes/HYAudioMixConfiguration.h"

namespace vela {

class Show;

// Deletes a mix of the show, whose outputs then play the program mix. Undo brings it back as it was, also to those
// outputs. False when there is no such mix. Main thread.
bool deleteMix(const Ref<Show>& show, const Ref<HYAudioMixConfiguration>& mix);

} // namespace vela
