#pragma once

#include <atomic>
#include <memory>

namespace vela {

class HYAudioGraph;

// An output whose mix a virtual audio device publishes. Such outputs are Objects that also derive from this.
class VirtualAudioClient {
public:
    virtual ~VirtualAudioClient() = default;
    // That of its show, which may be open twice. Only compared.
    virtual const HYAudioGraph* audioEngine() const = 0;
    // The mix that is published. Read by the engine's real-time thread.
    virtual std::shared_ptr<const std::atomic<uint32_t>> audioProviderAudioMix() const = 0;
};

} // namespace vela
