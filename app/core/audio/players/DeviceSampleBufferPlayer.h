#pragma once

#include "app/core/audio/players/SampleBufferPlayer.h"
#include "platform/audio/AudioDeviceUnit.h"

namespace vela {

class SampleBufferTimeline;

// Plays buffers of sound on a device of AudioDevices::shared(). The first one is heard at once and sets the time for
// those that follow. While its device is not there sound is dropped; it goes on with the first buffer after that. The
// default device is looked up when it is chosen: a voice in the headphones never moves to the hall's loudspeakers.
class DeviceSampleBufferPlayer : public SampleBufferPlayer {
public:
    // Sound that comes too late is not heard. When it is later than this many seconds, or was late for as long, playing
    // begins anew with it. So it does when it comes that early: the sender's clock is the faster one, and the voice
    // would be heard later and later.
    explicit DeviceSampleBufferPlayer(double allowedAudioDelay = 0);
    ~DeviceSampleBufferPlayer() override;

    void enablePlayout(bool isAllowed) override;
    bool isPlayoutAllowed() const override;
    bool isRendering() const override;
    // Ignored unless its time is positive.
    void enqueue(const SampleBufferRef& buffer) override;
    // To be heard at that host time, as a PreviewPlayer hands it out. Playing begins anew when the times don't go on
    // from those before, as after a seek.
    void enqueueForHostTime(const SampleBufferRef& buffer, uint64_t hostTime);
    void flushAll() override;

    float volume() const override;
    void setVolume(float volume) override; // 0 to 1
    double rate() const override;
    MediaTime currentTime() const override;
    // False: there are no layers yet that go by a player's time.
    bool addVideoRenderer(const Ref<Object>&) override { return false; }

protected:
    void setup() override;

private:
    // All with the mutex held.
    void play(const SampleBufferRef& sound, uint64_t hostTime);
    bool goesOn(const SampleBuffer& sound, uint64_t hostTime);
    std::optional<AudioDeviceInfo> wantedDevice();
    bool playsOn(const AudioDeviceInfo& device) const;
    AudioStatus connect(const AudioDeviceInfo& device);
    void end();

    void applyVolume();

    const double allowedAudioDelay_;
    mutable std::mutex mutex_; // guards what follows
    bool isPlayoutAllowed_ = false;
    float volume_ = 1;
    double lateFor_ = 0;  // s
    QString usualDevice_; // the UID of the default one when that was chosen
    MediaTime endedAt_ = MediaTime::zero();
    std::shared_ptr<SampleBufferTimeline> timeline_; // null while it stands still
    std::optional<AudioDeviceInfo> device_;          // that the unit plays on
    AudioStatus failure_ = AudioOk;                  // of the last attempt to play on it
    const std::shared_ptr<AudioDeviceUnit> unit_;
    Token muting_, choosing_;
};

} // namespace vela
