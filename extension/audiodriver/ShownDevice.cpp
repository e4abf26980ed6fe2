#include "extension/audiodriver/ShownDevice.h"

#include "extension/audiodriver/AudioRingReader.h"
#include "extension/audiodriver/PipeWireSource.h"
#include "libs/virtualaudio/HYAudioVirtualDriverComLink.h"
#include "platform/audio/PulseAudioDevices.h"
#include "platform/data/FileDescriptor.h"

#include <QCryptographicHash>
#include <QFile>
#include <algorithm>
#include <array>
#include <cerrno>
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

namespace vela {

namespace {

constexpr double LowestRate = 4000, HighestRate = 384000;
constexpr int PipeBytes = 16384;       // some 40 ms
constexpr uint64_t LatestSound = 4800; // frames, behind a full pipe
constexpr std::chrono::milliseconds LongestSilence(300), Moment(1000);

// Texts come from other programs, and must not add words to what the sound server is told.
QByteArray quoted(const QByteArray& text) {
    QString quoted = QString::fromUtf8(text);
    quoted.replace('\'', QChar(0x2019)).replace('"', QChar(0x201d)).replace('\\', '/');
    for (QChar& letter : quoted)
        if (!letter.isPrint()) letter = ' ';
    return "'" + quoted.toUtf8() + "'";
}

QByteArray properties(const QByteArray& kind, const QByteArray& uid, const QByteArray& name) {
    return ' ' + kind + "_properties=\"device.description=" + quoted(name) + ' ' + SoundServerModules::Mark + '=' +
           quoted(uid) + '"';
}

} // namespace

ShownDevice::ShownDevice(SoundServerModules& server, HYAudioSharedMemoryRingBufferClient client)
    : server_(server), client_(std::move(client)) {
    client_.sampleRate = std::clamp(client_.sampleRate, LowestRate, HighestRate);
    const QByteArray name = pulseDeviceName(client_.uid), rate = QByteArray::number(int(client_.sampleRate));
    if (client_.deviceType == HYAudioSharedMemoryRingBufferClient::Capture) {
        const QByteArray sink = name + ".in";
        modules_[0] = server.load("module-null-sink",
                                  "sink_name=" + sink + " channels=2 rate=" + rate +
                                      properties("sink", client_.uid + ".in", client_.name),
                                  {}, sink);
        modules_[1] = server.load("module-remap-source", "source_name=" + name + " master=" + sink + ".monitor" +
                                                             properties("source", client_.uid, client_.name));
        return;
    }
    const QByteArray file = QCryptographicHash::hash(client_.uid, QCryptographicHash::Sha1).toHex().left(16) + ".sound";
    pipePath_ = QFile::encodeName(virtualDriverFolder()) + '/' + file;
    modules_[0] =
        server.load("module-pipe-source",
                    "source_name=" + name + " file=" + pipePath_ + " format=float32le channels=2 rate=" + rate +
                        properties("source", client_.uid, client_.name),
                    pipePath_);
}

ShownDevice::~ShownDevice() {
    modules_[1].reset(); // uses the other
}

// PipeWire could read a pipe as well, but then keeps a sixth of a second of it for itself.
void ShownDevice::keepSource(AudioRingReader& ring) {
    const auto now = Clock::now();
    if (source_ && source_->wasHeard()) lastHeard_ = now;
    if ((source_ && source_->isUsable()) || now < nextTrial_) return;
    nextTrial_ = now + std::chrono::seconds(1);
    source_ = nullptr; // first, since both have the same name
    source_ = std::make_unique<PipeWireSource>(client_, ring);
}

void ShownDevice::openPipe() {
    auto pipe = std::make_unique<FileDescriptor>(open(pipePath_.constData(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
    if (*pipe < 0) return; // nobody has made it, or reads it
    fcntl(*pipe, F_SETPIPE_SZ, PipeBytes);
    pipe_ = std::move(pipe);
    waitForListener();
}

// The server reads only while somebody records. Whoever comes is not to hear what was played before he came, and then
// all that follows as late. So the pipe is filled with silence, and once some of it is taken, the newest sound follows.
void ShownDevice::waitForListener() {
    std::array<char, PipeBytes> bytes;
    const FileDescriptor end(open(pipePath_.constData(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    while (read(end, bytes.data(), bytes.size()) > 0) {
    }
    bytes.fill(0);
    if (write(*pipe_, bytes.data(), bytes.size()) < 0) pipe_ = nullptr;
    isHeard_ = false;
}

void ShownDevice::pass(AudioRingReader& ring) {
    if (server_.isPipeWire()) return keepSource(ring);
    source_ = nullptr;
    if (!pipe_) openPipe();
    if (pipe_ && !isHeard_) {
        pollfd room{*pipe_, POLLOUT, 0};
        isHeard_ = poll(&room, 1, 0) > 0;
        if (room.revents & POLLERR) pipe_ = nullptr; // the server has gone
    }
    if (!pipe_ || !isHeard_) return ring.skip();
    lastHeard_ = Clock::now();
    auto samples = ring.peek();
    if (!samples.empty()) silentFrom_ = lastHeard_ + LongestSilence;
    // Only a pipe that was full tells that somebody listens. One silence follows on the other: some meetings play only
    // as long as they record.
    if (lastHeard_ > silentFrom_) {
        waitForListener();
        const std::chrono::nanoseconds whole(
            int64_t(1e9 * PipeBytes / AudioRingReader::BytesPerFrame / client_.sampleRate));
        silentFrom_ = (lastHeard_ > silentFrom_ + whole ? lastHeard_ : silentFrom_) + whole;
    }
    for (; !samples.empty(); samples = ring.peek()) {
        // All of it or nothing: it is no more than the system writes at once.
        if (write(*pipe_, samples.data(), samples.size_bytes()) < 0) {
            if (errno != EAGAIN)
                pipe_ = nullptr;
            else if (ring.waitingFrames() > LatestSound)
                waitForListener();
            return;
        }
        ring.consume(samples.size());
    }
}

bool ShownDevice::isHeard() const {
    return Clock::now() < lastHeard_ + Moment;
}

} // namespace vela
