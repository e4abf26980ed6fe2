#pragma once

#include "app/core/audio/inputs/HYAudioInputSubgraph.h"

namespace vela {

class PlaylistMixer;

// A playlist's one input of the audio engine, however many items it plays: it pulls the playlist's mixer.
class HYPlaylistSourceSubgraph : public HYAudioInputSubgraph {
public:
    HYPlaylistSourceSubgraph(HYAudioGraph& graph, const std::shared_ptr<PlaylistMixer>& mixer);
};

} // namespace vela
