#pragma once

#include "platform/audio/AudioBufferList.h"
#include "platform/frames/AudioFormat.h"
#include "platform/object/Value.h"

namespace vela {

// Gets hold of a player's sound before it is heard.
class AudioTap {
public:
    virtual ~AudioTap() = default;
    // Before the first sound, with its format: planar floats.
    virtual void tapPrepare(uint32_t maximumFrames, const AudioStreamDescription& format) = 0;
    // On the player's real-time thread. What is left in the buffers is what is played.
    virtual void tapProcess(const AudioBufferList& buffers, uint32_t frames) = 0;
    // After the last sound.
    virtual void tapFinalize() = 0;
};

// What a tap asks of a player.
class TappablePlayer {
public:
    virtual ~TappablePlayer() = default;
    virtual bool hasAudioTrack() const = 0;
    // Keeps the tap until another one comes or the player goes. False when it can't be tapped.
    virtual bool setAudioTap(const Ref<AudioTap>& tap) = 0;
};

} // namespace vela
