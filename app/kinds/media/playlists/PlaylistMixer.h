#pragma once

#include "app/core/audio/core/SoundSeam.h"
#include "platform/threads/Published.h"

#include <mutex>
#include <vector>

namespace vela {

class PlaylistVoice;

// Adds up the voices of a playlist, and starts the next where one ends. It belongs to the playlist, so that voices and
// their fades go on when the audio engine builds its graph anew.
class PlaylistMixer {
public:
    // From any thread but the one that renders. A successor is added after the voice that it follows.
    void add(const std::shared_ptr<PlaylistVoice>& voice);
    void remove(const std::shared_ptr<PlaylistVoice>& voice);

    // The real-time thread. False when it is silence.
    bool render(const AudioBufferList& buffers, uint32_t frames);

private:
    using Voices = std::vector<std::shared_ptr<PlaylistVoice>>;

    std::mutex changing_;
    Published<Voices> voices_{std::make_unique<Voices>()};
    SoundSeam seam_;
};

} // namespace vela
