#pragma once

#include "app/core/audio/inputs/HYDeviceAudioSourceGenericSubgraph.h"

namespace vela {

// Plays a film's sound, which comes ahead of time: the first frame is heard as soon as it is there. What still waits in
// an input that was removed is played on.
class HYMovieSourceAudioSubgraph : public HYDeviceAudioSourceGenericSubgraph {
public:
    HYMovieSourceAudioSubgraph(HYAudioGraph& graph, const Ref<HYAudioDataProvider>& provider,
                               const HYMovieSourceAudioSubgraph* before = nullptr)
        : HYDeviceAudioSourceGenericSubgraph(graph, provider, {8192, 0, "MOV-VarispeedRenderProc"}, before) {}
};

} // namespace vela
