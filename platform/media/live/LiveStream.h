#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Granted.h"
#include "platform/object/Result.h"

#include <span>

namespace vela {

// Plays a stream that comes as it is made: the first picture and the first sound track are decoded, and handed on in
// step with each other, with as little delay as their arrival allows.
struct LiveStream {
    static constexpr int sampleRate = 48000;

    // Where it comes from: an RTSP address, which is called without TLS and can't lead to another server, or bytes in a
    // format of that name in FFmpeg's libraries. `read` waits for a moment at most, and answers how many bytes came;
    // none at the end.
    std::optional<Granted<QString>> rtspAddress;
    const char* format = nullptr;
    std::function<std::optional<size_t>(std::span<uint8_t>)> read;
    // For a sender that may be faster than real time: whether it has all in store, and can wait. What another hands
    // over at once in the beginning is old, and passed over up to the newest. Asked again and again.
    std::function<bool()> isStored;
    // Whether the stream tells the times of its pictures, also asked again and again. Others belong to when they come.
    std::function<bool()> isTimed = [] { return true; };
    // How much of the beginning is passed over, in seconds; asked at the first sample.
    std::function<double()> passedOver = [] { return 0; };
    // Seconds that it may take for the first sample. Afterwards five without one end it.
    double patience = 10;
    std::function<bool()> isCancelled;

    // Each on a thread of its own, and never after `play`. Samples come a little early, stamped with the host's time at
    // which they are to be seen and heard. Sound is planar stereo.
    std::function<void(const SampleBufferRef&)> onPicture, onSound;
    // What the tracks are, or why one can't be played; for people.
    std::function<void(const QString&)> onRemark;

    // Until it ends, fails or is cancelled. The error never names the address.
    Result<void> play() const;
};

} // namespace vela
