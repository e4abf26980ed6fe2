#include "Received.h"
#include "platform/capture/CaptureRun.h"
#include "platform/capture/v4l2/V4L2Stream.h"
#include "platform/object/Try.h"

#include <QTemporaryFile>
#include <cstdarg>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/ioctl.h>
#include <unistd.h>

static std::atomic<int> cameraFile{-1}, picturesSinceStart{0};

// In place of the system's, for this program and its libraries: the driver of a camera on a bad USB line. From the
// tenth on, all its pictures are broken until it is started anew.
extern "C" int ioctl(int descriptor, unsigned long request, ...) noexcept {
    static const auto real = reinterpret_cast<int (*)(int, unsigned long, void*)>(dlsym(RTLD_NEXT, "ioctl"));
    va_list arguments;
    va_start(arguments, request);
    void* const argument = va_arg(arguments, void*);
    va_end(arguments);
    if (descriptor != cameraFile) return real(descriptor, request, argument);
    switch (request) {
    case VIDIOC_S_FMT:
        static_cast<v4l2_format*>(argument)->fmt.pix = {
            .width = 2, .height = 2, .pixelformat = V4L2_PIX_FMT_UYVY, .bytesperline = 4, .sizeimage = 8};
        return 0;
    case VIDIOC_REQBUFS:
        static_cast<v4l2_requestbuffers*>(argument)->count = 1;
        return 0;
    case VIDIOC_QUERYBUF:
        static_cast<v4l2_buffer*>(argument)->length = 4096;
        return 0;
    case VIDIOC_STREAMON:
        picturesSinceStart = 0;
        return 0;
    case VIDIOC_DQBUF:
        usleep(20'000);
        static_cast<v4l2_buffer*>(argument)->bytesused = 8;
        static_cast<v4l2_buffer*>(argument)->flags = ++picturesSinceStart < 10 ? 0 : V4L2_BUF_FLAG_ERROR;
        return 0;
    case VIDIOC_QBUF:
    case VIDIOC_STREAMOFF:
        return 0;
    default:
        errno = EINVAL;
        return -1;
    }
}

namespace vela {
namespace {

TEST(V4L2Stream, ACameraWhosePicturesAreAllBrokenIsStartedAnew) {
    QTemporaryFile memory; // of the driver; always readable
    ASSERT_TRUE(memory.open() && memory.resize(4096));
    const V4L2Node node(memory.fileName());
    cameraFile = node.descriptor();
    std::atomic<int> starts = 0;
    testing::Received received;
    Token run = CaptureRun::start("test", received.receiver(), [&](CaptureRun& run) -> Result<void> {
        ++starts;
        V4L2Stream stream(node);
        TRY(stream.start({}, {1, 30}));
        return stream.deliverTo(run);
    });
    EXPECT_TRUE(testing::spinUntil([&] { return starts == 2 && picturesSinceStart > 0; }, 15000));
    EXPECT_TRUE(received.awaitFault(CaptureFault::Failed));
    run.reset();
    cameraFile = -1;
}

} // namespace
} // namespace vela
