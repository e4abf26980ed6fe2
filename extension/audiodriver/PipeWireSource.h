#pragma once

#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"
#include "platform/pipewire/PipeWireContext.h"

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
    ~PipeWireSource();
    PipeWireSource(const PipeWireSource&) = delete;
    PipeWireSource& operator=(const PipeWireSource&) = delete;

    bool isUsable() const { return stream_ && !hasFailed_; }

private:
    static constexpr uint32_t FirstReserve = 1024;

    void publish(const HYAudioSharedMemoryRingBufferClient& client);
    void process();
    bool prepare(uint32_t frames);

    AudioRingReader& ring_;
    pw_thread_loop* loop_ = nullptr;
    PipeWireContext context_;
    pw_core* core_ = nullptr;
    pw_stream* stream_ = nullptr;
    spa_hook streamHook_{};
    std::atomic<bool> hasFailed_ = false;
    std::atomic<spa_io_rate_match*> rateMatch_ = nullptr;

    // PipeWire's thread.
    uint32_t reserve_ = FirstReserve; // frames that are to wait in the ring on average, beside those that are taken
    double waiting_ = 0;              // those that did lately
    bool isGathering_ = true;
};

} // namespace vela
