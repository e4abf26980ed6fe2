#pragma once

#include "app/core/interfaces/HYAudioSource.h"

namespace vela {

class HYAudioDataProvider;

// The subgraph for a source's kind of input, with its effects. Null when the source has nothing to play. `before` is
// the source's removed one, in whose place it comes; it may be null. On the engine's configuration queue.
Ref<HYAudioSubgraph> makeInputSubgraph(const Ref<HYAudioGraph>& engine, const Ref<HYAudioSource>& source,
                                       const Ref<HYAudioSubgraph>& before);
// For a source that brings its own: it gives its sound a little early, stamped with the host's time at which it is to
// be heard.
Ref<HYAudioSubgraph> makeStampedInputSubgraph(HYAudioGraph& engine, const Ref<HYAudioDataProvider>& provider);

} // namespace vela
