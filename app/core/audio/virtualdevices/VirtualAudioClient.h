#pragma once

#include <QString>
#include <atomic>
#include <memory>

namespace vela {

// An output whose mix a virtual audio device publishes. Such outputs are Objects that also derive from this.
class VirtualAudioClient {
public:
    virtual ~VirtualAudioClient() = default;
    virtual QString uuid() const = 0;
    virtual QString title() const = 0;
    // The contextIdentifier of its document's audio engine; empty without one.
    virtual QString audioEngineContextIdentifier() const = 0;
    // The mix that is published. Read by the engine's real-time thread.
    virtual std::shared_ptr<const std::atomic<uint32_t>> audioProviderAudioMix() const = 0;
};

} // namespace vela
