#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Property.h"

namespace vela {

// What NMAudioPlayer asks of the player under it, which plays buffers of sound on a device at the times they carry.
// From any thread.
class SampleBufferPlayer : public Object {
public:
    Property<QString> audioOutputDeviceUniqueID{this, "audioOutputDeviceUniqueID"}; // empty: the system's default
    Property<bool> isMuted{this, "isMuted", false};

    // Playing begins anew with the next buffer. While it is not allowed, buffers are ignored.
    virtual void enablePlayout(bool isAllowed) = 0;
    virtual bool isPlayoutAllowed() const = 0;
    virtual bool isRendering() const = 0;
    virtual void enqueue(const SampleBufferRef& buffer) = 0;
    virtual void flushAll() = 0;

    virtual float volume() const = 0;
    virtual void setVolume(float volume) = 0;
    virtual double rate() const = 0; // 0 while it stands still
    virtual MediaTime currentTime() const = 0;
    // Shows the pictures of that layer in step with the sound.
    virtual bool addVideoRenderer(const Ref<Object>& layer) = 0;
};

} // namespace vela
