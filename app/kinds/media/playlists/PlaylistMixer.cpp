#include "app/kinds/media/playlists/PlaylistMixer.h"

#include "app/kinds/media/playlists/PlaylistVoice.h"

namespace vela {

void PlaylistMixer::add(const std::shared_ptr<PlaylistVoice>& voice) {
    std::lock_guard lock(changing_);
    auto voices = std::make_unique<Voices>(*voices_.read());
    voices->push_back(voice);
    voices_.publish(std::move(voices));
}

void PlaylistMixer::remove(const std::shared_ptr<PlaylistVoice>& voice) {
    std::lock_guard lock(changing_);
    auto voices = std::make_unique<Voices>(*voices_.read());
    std::erase(*voices, voice);
    voices_.publish(std::move(voices));
}

bool PlaylistMixer::render(const AudioBufferList& buffers, uint32_t frames) {
    for (const AudioBuffer& buffer : buffers) std::fill_n(buffer.samples(), frames, 0.f);
    const PlaylistVoice* successor = nullptr;
    uint32_t handOver = 0, filled = 0;
    const auto voices = voices_.read();
    for (const auto& voice : *voices) {
        const bool takesOver = voice.get() == successor && !voice->hasStarted();
        if (takesOver) voice->start();
        const uint32_t end = voice->addTo(buffers, takesOver ? handOver : 0, frames);
        filled = std::max(filled, end);
        if (!voice->hasStarted() || voice->isPaused || !voice->isOver()) continue;
        successor = voice->successor;
        handOver = end;
    }
    return seam_.fill(buffers, filled, frames);
}

} // namespace vela
