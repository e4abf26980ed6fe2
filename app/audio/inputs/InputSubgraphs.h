#pragma once

#include "protocols/HYAudioSource.h"

namespace vela {

// The subgraph for a source's kind of input, with its effects. Null when the source has nothing to play. On the
// engine's configuration queue.
Ref<HYAudioSubgraph> makeInputSubgraph(const Ref<HYAudioGraph>& engine, const Ref<HYAudioSource>& source);

} // namespace vela
