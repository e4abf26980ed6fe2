#pragma once

#include "platform/media/Asset.h"
#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

#include <functional>

namespace vela {

class PlaybackEngine;

// Plays a file for the operator, apart from all that is on air. Calls come from the main thread, and there its
// properties change. Pictures and sound leave through handlers, on the player's own thread, when they are due.
class PreviewPlayer : public Object {
public:
    enum TimeControlStatus { Paused = 0, WaitingToPlay = 1, Playing = 2 };
    using VideoHandler = std::function<void(const SampleBufferRef& picture)>;
    // Planar float sound at 48 kHz, volume applied, and the host time at which it is to be heard.
    using AudioHandler = std::function<void(const SampleBufferRef& sound, uint64_t hostTime)>;
    // Gets each buffer of sound before volume, mute and the handler, and may change its samples.
    using AudioTap = std::function<void(SampleBuffer& sound)>;
    static constexpr uint32_t MaximumSoundFrames = 8192; // in one buffer

    explicit PreviewPlayer(const QString& path);
    ~PreviewPlayer() override;

    // 0 pauses, 1 plays; other speeds play without sound.
    Property<double> rate{this, "rate", 0.0, &PreviewPlayer::rateChanged};
    Property<int> timeControlStatus{this, "timeControlStatus", Paused};
    Property<double> volume{this, "volume", 1.0, &PreviewPlayer::soundChanged};
    Property<bool> isMuted{this, "isMuted", false, &PreviewPlayer::soundChanged};

    const Error& error() const { return error_; } // empty unless the player has failed; then make a new one
    MediaTime currentTime() const;
    void play() { rate = 1; }
    void pause() { rate = 0; }
    // Exact. `completion` runs on the main thread, once: false when another seek took its place.
    void seek(const MediaTime& time, std::function<void(bool finished)> completion = {});

    void setForwardPlaybackEndTime(const MediaTime& time); // invalid: the end of the file
    // On the main thread, each time the end is reached.
    void setEndHandler(Block handler) { endHandler_ = std::move(handler); }
    // Every so many seconds while playing, on the main thread. Ends with the token.
    [[nodiscard]] Token addPeriodicTimeObserver(double interval, std::function<void(MediaTime)> handler);

    void setVideoHandler(VideoHandler handler);
    void setAudioHandler(AudioHandler handler);
    // Takes the sound. There is one tap at a time; it is freed after its last call.
    void setAudioTap(AudioTap tap);
    // Whether the file has sound that can be played. Opens it, which takes some milliseconds; true also when its disk
    // does not answer.
    bool hasSound() const;

protected:
    void setup() override;

private:
    struct Sound;
    void rateChanged();
    void soundChanged();
    void didStart();
    void didEnd();
    void didFail(const Error& error);

    const QString path_;
    const std::shared_ptr<Sound> sound_;
    std::shared_ptr<PlaybackEngine> engine_;
    Block endHandler_;
    Error error_;
};

} // namespace vela
