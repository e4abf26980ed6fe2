#pragma once

#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"
#include "platform/pipewire/PipeWireNode.h"

#include <atomic>

struct spa_io_rate_match;

namespace vela {

class AudioRingReader;

// An output device among PipeWire's nodes. PipeWire asks for its sound as others record it; where the application's
// clock runs faster or slower, PipeWire resamples.
class PipeWireSource {
public:
    // `ring` is read on PipeWire's thread from now on.
    PipeWireSource(const HYAudioSharedMemoryRingBufferClient& client, AudioRingReader& ring);
    bool isUsable() const { return node_.isUsable(); }
    // Whether somebody has recorded it since the last call.
    bool wasHeard() { return wasHeard_.exchange(false); }

private:
    static constexpr uint32_t FirstReserve = 1024;

    void process();
    bool prepare(uint32_t frames);

    AudioRingReader& ring_;
    std::atomic<spa_io_rate_match*> rateMatch_ = nullptr;
    std::atomic<bool> wasHeard_ = false;

    // PipeWire's thread.
    uint32_t reserve_ = FirstReserve; // frames that are to wait in the ring on average, beside those that are taken
    double waiting_ = 0;              // those that did lately
    bool isGathering_ = true;

    PipeWireNode node_{"client-rt.conf"};
};

} // namespace vela
