#pragma once

#include "platform/audio/AudioDevices.h"

struct pa_buffer_attr;
struct pa_channel_map;
struct pa_context;
struct pa_stream;
struct pa_threaded_mainloop;
struct pa_time_event;

namespace vela {

// One device of the sound server being played or recorded, on a thread of its own. Destroying it waits for a call in
// progress. When the device or the server goes away it ends by itself and is not used again. Our channel n is the
// device's channel n, whatever the server takes it for: nothing is mixed.
class PulseStream {
public:
    PulseStream(const QByteArray& server, const AudioDeviceInfo& device, AudioDevices::Direction direction,
                AudioDeviceProc proc, AudioDeviceReadiness isReady);
    ~PulseStream();
    PulseStream(const PulseStream&) = delete;
    PulseStream& operator=(const PulseStream&) = delete;

    bool hasEnded() const { return hasEnded_; }

private:
    void contextChanged();
    void streamChanged();
    void endWithError();
    bool askForChannels();
    bool makeStream(const pa_channel_map& map);
    bool connectStream(const pa_channel_map& map);
    void play(size_t bytes);
    bool mayWait(size_t missing) const;
    void goOnSoon();
    void record();
    void handOn();
    void recordSamples(const float* samples, uint32_t frames);
    void callDevice(uint32_t framesAgo);
    pa_buffer_attr bufferAttributes() const;
    void addLatency();
    void giveLatencyBack();
    void keepBuffers(uint32_t count);

    const AudioDeviceInfo device_;
    const AudioDevices::Direction direction_;
    const uint32_t channels_, bufferFrames_;
    const AudioDeviceProc proc_;
    const AudioDeviceReadiness isReady_;
    const OwnedAudioBufferList buffers_; // one device buffer
    std::vector<float> interleaved_;     // the same to be played
    uint32_t filled_ = 0;                // frames recorded into it
    double sampleTime_ = 0;
    uint32_t bufferCount_ = 6; // that the server keeps for playing
    uint32_t usualBufferCount_ = bufferCount_;
    double lastUnderflow_ = 0; // s, of the host's clock
    std::atomic<bool> hasEnded_{false};

    pa_threaded_mainloop* loop_ = nullptr;
    pa_context* context_ = nullptr;
    pa_stream* stream_ = nullptr;
    pa_time_event* soon_ = nullptr; // when sound that was late is asked for again, or more is handed on

    std::vector<float> waiting_; // recorded samples that came long before their turn
    size_t handedOn_ = 0;        // of these
    double lastTurn_ = 0;        // s, of the host's clock
};

} // namespace vela
