#pragma once

#include "audio/inputs/HYDeviceAudioSourceGenericSubgraph.h"

namespace vela {

// Plays a film's sound, which comes ahead of time: the first frame is heard as soon as it is there.
class HYMovieSourceAudioSubgraph : public HYDeviceAudioSourceGenericSubgraph {
public:
    HYMovieSourceAudioSubgraph(HYAudioGraph& graph, const Ref<HYAudioDataProvider>& provider)
        : HYDeviceAudioSourceGenericSubgraph(graph, provider, {}, {8192, 0, "MOV-VarispeedRenderProc"}) {}

    bool isPrefetched() const override { return true; }
    AudioStatus mapChannels(const QList<int>&) override { return AudioOk; } // always the first two
};

} // namespace vela
