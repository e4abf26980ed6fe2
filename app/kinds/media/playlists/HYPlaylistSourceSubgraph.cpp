#include "app/kinds/media/playlists/HYPlaylistSourceSubgraph.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/units/HYAudioUnit.h"
#include "app/kinds/media/playlists/PlaylistMixer.h"
#include "app/kinds/media/playlists/PlaylistVoice.h"

namespace vela {

HYPlaylistSourceSubgraph::HYPlaylistSourceSubgraph(HYAudioGraph& graph, const std::shared_ptr<PlaylistMixer>& mixer)
    : HYAudioInputSubgraph(graph) {
    logAudioError(HYAudioUnitSetSampleRate(varispeed(), AudioScope::Input, 0, PlaylistVoice::sampleRate),
                  "ERROR while setting sample rate to unit (%1)", 2);
    const auto render = [mixer](uint32_t& flags, const AudioTimeStamp&, uint32_t, uint32_t frames,
                                const AudioBufferList& buffers) -> AudioStatus {
        if (!mixer->render(buffers, frames)) flags |= AudioOutputIsSilence;
        return AudioOk;
    };
    logAudioError(varispeed().setInputCallback(0, render), "Error occurred creating submixer: %1");
}

} // namespace vela
