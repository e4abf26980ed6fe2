#pragma once

#include "app/core/audio/core/HYAudioLevelsNonRealtimeHelper.h"
#include "app/core/audio/players/SampleBufferPlayer.h"
#include "platform/threads/Queue.h"

namespace vela {

// Plays a stream of sound buffers on a device, and measures what is heard. From any thread.
class NMAudioPlayer : public Object {
public:
    explicit NMAudioPlayer(const Ref<SampleBufferPlayer>& player);

    // The device's UID; empty for the system's default one.
    Computed<QString> playoutDeviceID{this,
                                      "playoutDeviceID",
                                      {"playbackSerializer.audioOutputDeviceUniqueID"},
                                      [this] { return player_->audioOutputDeviceUniqueID(); }};
    Computed<bool> isMuted{this,
                           "isMuted",
                           {"playbackSerializer.isMuted", "playbackSerializer.audioOutputDeviceUniqueID"},
                           [this] { return player_->isMuted(); }};
    void setPlayoutDeviceID(const QString& uid);
    void setIsMuted(bool muted) { player_->isMuted = muted; }
    void toggleMute();
    float volume() const;
    void setVolume(float volume);
    double rate() const { return player_->rate(); }

    bool isPlaying() const;
    void play();
    // Pausing and stopping drop what waits to be played; stopping does nothing unless it plays or is about to.
    void pause();
    void stop();
    void enqueue(const SampleBufferRef& buffer);
    bool addVideoRenderer(const Ref<Object>& layer);

    // While it is on, what is enqueued is measured.
    std::atomic<bool> isAudioMeteringActive{false};
    // Of what is heard now, in dB by channel, scaled by a linear factor. None before anything was measured.
    std::optional<std::vector<float>> levelsWithScalingFactor(float factor) const;

private:
    void measure(const SampleBufferRef& buffer);
    AudioTimeStamp meterTime(MediaTime time) const;

    Property<Ref<SampleBufferPlayer>> playbackSerializer_{this, "playbackSerializer"};
    const Ref<SampleBufferPlayer> player_;
    mutable std::mutex mutex_; // one change of the player at a time
    const Queue levelMeteringQueue_;
    std::atomic<double> sampleRate_{0}; // of the last sound; 0 for none yet
    mutable std::mutex levelsMutex_;    // guards the next; who reads levels keeps it alive meanwhile
    std::shared_ptr<HYAudioLevelsNonRealtimeHelper> levelsHelper_;
};

} // namespace vela
