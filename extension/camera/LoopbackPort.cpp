#include "extension/camera/LoopbackPort.h"

#include <QDir>
#include <QFile>
#include <QImage>
#include <climits>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <glob.h>
#include <linux/kcmp.h>
#include <linux/videodev2.h>
#include <span>
#include <sys/file.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

namespace vela {

namespace {

// Real cameras are not among them, and are not woken by us.
const QString virtualDevices = QStringLiteral("/sys/devices/virtual/video4linux/");

bool isLabelledOurs(const QString& name) {
    QFile label(virtualDevices + name + "/name");
    return label.open(QFile::ReadOnly) && label.readAll().startsWith("velaCast");
}

// How often programs have the device open, as far as the system tells. Who opened it once may hold it several times,
// and is told to have closed it only once.
int countOpened(const QByteArray& device) {
    struct Held {
        long process, number;
    };
    std::vector<Held> opened;
    glob_t files{};
    glob("/proc/[1-9]*/fd/*", GLOB_NOSORT, nullptr, &files); // touches no file behind them
    for (const char* file : std::span(files.gl_pathv, files.gl_pathc)) {
        char target[PATH_MAX];
        const ssize_t length = readlink(file, target, sizeof target);
        Held held{};
        if (length <= 0 || device != QByteArrayView(target, length) ||
            std::sscanf(file, "/proc/%ld/fd/%ld", &held.process, &held.number) != 2)
            continue;
        const auto isSame = [&](const Held& other) {
            return syscall(SYS_kcmp, held.process, other.process, KCMP_FILE, held.number, other.number) == 0;
        };
        if (std::ranges::none_of(opened, isSame)) opened.push_back(held);
    }
    globfree(&files);
    return int(opened.size());
}

// A picture in another size, between black bars if that has another shape. Two pixels are four bytes, which scale as
// the channels of one would.
QByteArray fitted(const QByteArray& yuyv, QSize from, QSize to) {
    const QSize inner = from.scaled(to, Qt::KeepAspectRatio);
    const QImage pairs = QImage(reinterpret_cast<const uchar*>(yuyv.constData()), from.width() / 2, from.height(),
                                from.width() * 2, QImage::Format_ARGB32_Premultiplied)
                             .scaled(std::max(1, inner.width() / 2), std::max(1, inner.height()), Qt::IgnoreAspectRatio,
                                     Qt::SmoothTransformation);
    const int left = (to.width() / 2 - pairs.width()) / 2, top = (to.height() - pairs.height()) / 2;
    QByteArray picture = QByteArray("\x10\x80", 2).repeated(qsizetype(to.width()) * to.height());
    for (int y = 0; y < pairs.height(); ++y)
        std::memcpy(picture.data() + (qsizetype(top + y) * to.width() / 2 + left) * 4, pairs.constScanLine(y),
                    size_t(pairs.width()) * 4);
    return picture;
}

} // namespace

LoopbackPort::LoopbackPort(const HYVirtualCameraBase& camera)
    : size_(camera.size()), events_(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {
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
    int type = V4L2_BUF_TYPE_VIDEO_OUTPUT;
    if (!(capability.capabilities & V4L2_CAP_VIDEO_OUTPUT)) { // another program writes to it
        // Or it did, and version 0.12 of the driver has not noticed its end. It will notice ours.
        if (!(capability.capabilities & V4L2_CAP_VIDEO_CAPTURE)) ioctl(device, VIDIOC_STREAMON, &type);
        return false;
    }

    const auto width = uint32_t(camera.pixelWidth), height = uint32_t(camera.pixelHeight);
    v4l2_format format{.type = V4L2_BUF_TYPE_VIDEO_OUTPUT,
                       .fmt = {.pix = {width, height, V4L2_PIX_FMT_YUYV, V4L2_FIELD_NONE, width * 2, width * 2 * height,
                                       V4L2_COLORSPACE_SRGB}}};
    // A reader holds on to the one that it has. The driver tells that in one way or the other.
    if (ioctl(device, VIDIOC_S_FMT, &format) != 0 && (errno != EBUSY || ioctl(device, VIDIOC_G_FMT, &format) != 0))
        return false;
    shownSize_ = {int(format.fmt.pix.width), int(format.fmt.pix.height)};
    if (format.fmt.pix.pixelformat != V4L2_PIX_FMT_YUYV || (shownSize_ != size_ && !isLabelledOurs(name))) return false;
    v4l2_streamparm rate{.type = V4L2_BUF_TYPE_VIDEO_OUTPUT,
                         .parm = {.output = {.timeperframe = {1, uint32_t(camera.frameRate)}}}};
    ioctl(device, VIDIOC_S_PARM, &rate);
    ioctl(device, VIDIOC_STREAMON, &type); // for version 0.12, which then notices when we end; others need it not

    // The driver tells of no readers. Equal events in a row would be merged: those of the folder come between them.
    watch_ = inotify_add_watch(events_, path.constData(), IN_OPEN | IN_CLOSE);
    inotify_add_watch(events_, "/dev", IN_OPEN | IN_CLOSE);
    // Who reads has stayed when the camera before this one went. Whoever comes or goes meanwhile may be missed.
    do opened_ = std::max(0, countOpened(path) - 1);
    while (followReaders());
    return watch_ >= 0 && (shownSize_ == size_ || opened_ > 0);
}

bool LoopbackPort::followReaders() {
    bool isNew = false;
    alignas(inotify_event) char bytes[4096];
    for (ssize_t size; device_ && (size = read(events_, bytes, sizeof bytes)) > 0;)
        for (ssize_t at = 0; at < size;) {
            const auto& event = *reinterpret_cast<const inotify_event*>(bytes + at);
            at += ssize_t(sizeof event + event.len);
            if (event.wd != watch_) continue;
            if (event.mask & IN_OPEN) ++opened_;
            if (event.mask & IN_CLOSE) opened_ = std::max(0, opened_ - 1);
            isNew = true;
        }
    return isNew;
}

// Programs that only list cameras open each for a moment: a reader is who was there a frame ago too.
int LoopbackPort::countReaders() {
    const int before = opened_;
    followReaders();
    if (opened_ == 0 && shownSize_ != size_) device_.reset(); // now it can have ours
    return readers_ = device_ ? std::min(before, opened_) : 0;
}

void LoopbackPort::send(const QByteArray& yuyv) {
    if (!device_) return;
    const QByteArray picture = shownSize_ == size_ ? yuyv : fitted(yuyv, size_, shownSize_);
    if (write(*device_, picture.constData(), size_t(picture.size())) < 0 && errno != EINTR) device_.reset();
}

} // namespace vela
