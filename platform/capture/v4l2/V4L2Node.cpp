#include "platform/capture/v4l2/V4L2Node.h"

#include "platform/capture/CaptureReceiver.h"

#include <QFile>
#include <cerrno>
#include <fcntl.h>
#include <sys/ioctl.h>

namespace vela {

V4L2Node::V4L2Node(const QString& path) : file_(::open(QFile::encodeName(path), O_RDWR | O_NONBLOCK | O_CLOEXEC)) {}

bool V4L2Node::call(unsigned long request, void* argument) const {
    while (::ioctl(file_, request, argument) < 0)
        if (errno != EINTR) return false;
    return true;
}

Error cameraError() {
    switch (const int number = errno) {
    case EBUSY:
        return captureError(CaptureFault::Busy, QStringLiteral("Another program uses the camera."));
    case EACCES:
    case EPERM:
        return captureError(CaptureFault::Forbidden, QStringLiteral("This user may not open the camera."));
    case ENOENT:
    case ENODEV:
    case ENXIO:
        return captureError(CaptureFault::Missing, QStringLiteral("The camera is unplugged."));
    case ENOSPC:
        return captureError(CaptureFault::Failed, QStringLiteral("The USB connection is too slow for this format."));
    default:
        return captureError(CaptureFault::Failed, qt_error_string(number));
    }
}

} // namespace vela
