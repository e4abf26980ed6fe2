#include "platform/capture/v4l2/V4L2Stream.h"

#include "platform/capture/CaptureRun.h"
#include "platform/capture/v4l2/V4L2Formats.h"
#include "platform/capture/v4l2/V4L2Unpacker.h"

#include <algorithm>
#include <cerrno>
#include <sys/mman.h>

namespace vela {

namespace {

constexpr uint32_t Capture = V4L2_BUF_TYPE_VIDEO_CAPTURE, BufferCount = 4;
// Cameras take some seconds to wake, and pause for a moment when the light or signal changes.
constexpr Seconds WakingTime(8), LongestPause(3);

// The driver's stamp, unless it is of another clock.
uint64_t timeOf(const v4l2_buffer& buffer) {
    const uint64_t now = hostTime(), stamp = uint64_t(buffer.timestamp.tv_sec) * 1'000'000'000 +
                                             uint64_t(buffer.timestamp.tv_usec) * 1000;
    return stamp <= now && now - stamp < 1'000'000'000 ? stamp : now;
}

} // namespace

V4L2Stream::~V4L2Stream() {
    if (uint32_t type = Capture; isOn_) node_.call(VIDIOC_STREAMOFF, &type);
    for (auto buffer : buffers_) munmap(buffer.data(), buffer.size());
}

Result<void> V4L2Stream::start(const CameraFormat& format, MediaTime frameDuration) {
    uint32_t type = Capture;
    isOn_ = setFormat(format, frameDuration) && mapBuffers() && node_.call(VIDIOC_STREAMON, &type);
    return isOn_ ? Result<void>() : cameraError();
}

// A driver that can't do what is asked does the nearest, and says so.
bool V4L2Stream::setFormat(const CameraFormat& format, MediaTime frameDuration) {
    // Some cards keep a timing of their own until they are told that of the signal.
    if (v4l2_dv_timings signal{}; node_.call(VIDIOC_QUERY_DV_TIMINGS, &signal))
        node_.call(VIDIOC_S_DV_TIMINGS, &signal);
    v4l2_format wanted{.type = Capture};
    wanted.fmt.pix = {uint32_t(format.dimensions.width()), uint32_t(format.dimensions.height()),
                      driverFormatOfSubtype(node_, format.subtype),
                      format.fieldCount > 1 ? V4L2_FIELD_INTERLACED : V4L2_FIELD_NONE};
    if (!node_.call(VIDIOC_S_FMT, &wanted)) return false;
    format_ = wanted.fmt.pix;

    frameDuration_ = frameDuration;
    v4l2_streamparm parameters{.type = Capture};
    auto& span = parameters.parm.capture.timeperframe;
    span = {uint32_t(frameDuration.value), uint32_t(frameDuration.timescale)};
    if (node_.call(frameDuration.isNumeric() ? VIDIOC_S_PARM : VIDIOC_G_PARM, &parameters) && span.numerator)
        frameDuration_ = MediaTime(span.numerator, int32_t(span.denominator));
    return true;
}

bool V4L2Stream::mapBuffers() {
    v4l2_requestbuffers request{BufferCount, Capture, V4L2_MEMORY_MMAP};
    if (!node_.call(VIDIOC_REQBUFS, &request)) return false;
    for (uint32_t index = 0; index < request.count; ++index) {
        v4l2_buffer buffer{.index = index, .type = Capture, .memory = V4L2_MEMORY_MMAP};
        if (!node_.call(VIDIOC_QUERYBUF, &buffer)) return false;
        void* memory = mmap(nullptr, buffer.length, PROT_READ, MAP_SHARED, node_.descriptor(), buffer.m.offset);
        if (memory == MAP_FAILED) return false;
        buffers_.emplace_back(static_cast<uint8_t*>(memory), buffer.length);
        if (!node_.call(VIDIOC_QBUF, &buffer)) return false;
    }
    return true;
}

Result<std::optional<v4l2_buffer>> V4L2Stream::takeNewest() {
    std::optional<v4l2_buffer> newest;
    for (size_t turn = 0; turn < buffers_.size(); ++turn) {
        v4l2_buffer buffer{.type = Capture, .memory = V4L2_MEMORY_MMAP};
        if (!node_.call(VIDIOC_DQBUF, &buffer)) {
            if (errno == EAGAIN) break;
            return cameraError();
        }
        if (newest && !node_.call(VIDIOC_QBUF, &*newest)) return cameraError();
        newest = buffer;
    }
    return newest;
}

Result<void> V4L2Stream::deliverTo(CaptureRun& run) {
    V4L2Unpacker unpacker(format_);
    const double several = frameDuration_.isNumeric() ? 10 * frameDuration_.seconds() : 0; // some send one a second
    const Seconds longestPause = std::max(LongestPause, Seconds(several));
    Clock::time_point deadline = Clock::now() + clockSpan(WakingTime); // of the next whole picture
    while (true) {
        const auto woken = run.alarm().wait(node_.descriptor(), std::max(Seconds(0), Seconds(deadline - Clock::now())));
        if (woken == Alarm::Rung) return {};
        auto taken = takeNewest();
        if (!taken) return taken.error();
        if (!*taken) return captureError(CaptureFault::Failed, QStringLiteral("The camera sends no pictures."));
        v4l2_buffer& buffer = **taken;
        const auto memory = buffers_.at(buffer.index);
        const auto picture = buffer.flags & V4L2_BUF_FLAG_ERROR
                                 ? nullptr
                                 : unpacker.unpack(memory.first(std::min<size_t>(buffer.bytesused, memory.size())));
        if (picture) {
            run.deliver(picture, timeOf(buffer), frameDuration_);
            deadline = Clock::now() + clockSpan(longestPause);
        } else if (Clock::now() > deadline) { // only a new start helps
            return captureError(CaptureFault::Failed, QStringLiteral("The camera sends only broken pictures."));
        } else {
            run.reportBrokenPicture();
        }
        if (!node_.call(VIDIOC_QBUF, &buffer)) return cameraError();
    }
}

} // namespace vela
