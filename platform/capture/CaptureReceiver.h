#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Result.h"
#include "platform/threads/Queue.h"

namespace vela {

inline const QString CaptureErrorDomain = QStringLiteral("VelaCaptureErrorDomain");

enum class CaptureFault {
    Failed = 1,
    Missing,       // unplugged, closed, or never there
    Busy,          // another program has the camera
    Forbidden,     // the user may not open the camera
    Refused,       // the user said no in the desktop's dialog
    BrokenPicture, // such pictures are left out, and the stream goes on
};

inline Error captureError(CaptureFault fault, const QString& description) {
    return Error::describing(CaptureErrorDomain, int(fault), description);
}
inline bool isFault(const Error& error, CaptureFault fault) {
    return error.is(CaptureErrorDomain, int(fault));
}

// Where the pictures of a camera, a display or a window go. A stream runs on a thread of its own until its token goes.
// When it fails it tries again every two seconds, except after `Refused`. Ending it waits for that thread but never for
// the queue, so any call from here may end it. No call begins after that, though one may still be running.
struct CaptureReceiver {
    Queue queue; // serial; all calls are made on it
    // Opaque, and stamped with the host's clock. At most one waits for the queue: a newer one takes its place.
    std::function<void(const SampleBufferRef&)> picture;
    // May be empty. Once for each outage, however many tries it lasts, and once for a stream's broken pictures. The
    // streams log nothing themselves.
    std::function<void(const Error&)> failed;
    // May be empty. The latest picture that lost its place, told before the one that took it.
    std::function<void(const SampleBufferRef&)> dropped;
};

} // namespace vela
