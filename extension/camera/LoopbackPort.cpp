#include "extension/camera/LoopbackPort.h"

#include <QDir>
#include <QFile>
#include <fcntl.h>
#include <linux/videodev2.h>
#include <sys/file.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace vela {

namespace {

// Real cameras are not among them, and are not woken by us.
const QString virtualDevices = QStringLiteral("/sys/devices/virtual/video4linux/");

bool isLabelledOurs(const QString& name) {
    QFile label(virtualDevices + name + "/name");
    return label.open(QFile::ReadOnly) && label.readAll().startsWith("velaCast");
}

} // namespace

LoopbackPort::LoopbackPort(const HYVirtualCameraBase& camera) : events_(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {
    QStringList names = QDir(virtualDevices).entryList({"video*"}, QDir::Dirs);
    std::ranges::stable_partition(names, isLabelledOurs);
    for (const QString& name : names) {
        if (take(name, camera)) return;
        device_.reset();
    }
}

bool LoopbackPort::take(const QString& name, const HYVirtualCameraBase& camera) {
    const QByteArray path = "/dev/" + QFile::encodeName(name);
    const int device = device_.emplace(open(path.constData(), O_RDWR | O_CLOEXEC));
    v4l2_capability capability{};
    if (device < 0 || flock(device, LOCK_EX | LOCK_NB) != 0 || ioctl(device, VIDIOC_QUERYCAP, &capability) != 0)
        return false;
    if (qstrcmp(reinterpret_cast<const char*>(capability.driver), "v4l2 loopback") != 0) return false;
    if (!(capability.capabilities & V4L2_CAP_VIDEO_OUTPUT)) return false; // another program writes to it

    const auto width = uint32_t(camera.pixelWidth), height = uint32_t(camera.pixelHeight);
    v4l2_format format{.type = V4L2_BUF_TYPE_VIDEO_OUTPUT,
                       .fmt = {.pix = {width, height, V4L2_PIX_FMT_YUYV, V4L2_FIELD_NONE, width * 2, width * 2 * height,
                                       V4L2_COLORSPACE_SRGB}}};
    if (ioctl(device, VIDIOC_S_FMT, &format) != 0) return false;
    const v4l2_pix_format& taken = format.fmt.pix; // a reader holds on to the one that it has
    if (taken.width != width || taken.height != height || taken.pixelformat != V4L2_PIX_FMT_YUYV) return false;
    v4l2_streamparm rate{.type = V4L2_BUF_TYPE_VIDEO_OUTPUT,
                         .parm = {.output = {.timeperframe = {1, uint32_t(camera.frameRate)}}}};
    ioctl(device, VIDIOC_S_PARM, &rate);

    // The driver tells of no readers. Equal events in a row would be merged: those of the folder come between them.
    watch_ = inotify_add_watch(events_, path.constData(), IN_OPEN | IN_CLOSE);
    inotify_add_watch(events_, "/dev", IN_OPEN | IN_CLOSE);
    return watch_ >= 0;
}

// Programs that only list cameras open each for a moment: a reader is who was there a frame ago too.
int LoopbackPort::countReaders() {
    const int before = opened_;
    alignas(inotify_event) char bytes[4096];
    for (ssize_t size; device_ && (size = read(events_, bytes, sizeof bytes)) > 0;)
        for (ssize_t at = 0; at < size;) {
            const auto& event = *reinterpret_cast<const inotify_event*>(bytes + at);
            at += ssize_t(sizeof event + event.len);
            if (event.wd == watch_ && event.mask & IN_OPEN) ++opened_;
            if (event.wd == watch_ && event.mask & IN_CLOSE) opened_ = std::max(0, opened_ - 1);
        }
    return readers_ = device_ ? std::min(before, opened_) : 0;
}

void LoopbackPort::send(const QByteArray& yuyv) {
    if (device_ && write(*device_, yuyv.constData(), size_t(yuyv.size())) < 0 && errno != EINTR) device_.reset();
}

} // namespace vela
