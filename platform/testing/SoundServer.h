#pragma once

#include <QStringList>
#include <QTemporaryDir>
#include <sys/types.h>
#include <vector>

namespace vela::testing {

// A sound server of our own, with one device, "nowhere", that plays into nothing. Programs that are started meanwhile
// find it as theirs. What fails here is a test's failure.
class SoundServer {
public:
    enum Kind { PulseAudio, PipeWire };

    // `channels` are those of the device, by the server's names. All devices run `drift` ppm fast.
    explicit SoundServer(Kind kind = PulseAudio, const QString& channels = "front-left,front-right", double drift = 0);
    ~SoundServer();

    void start();
    void stop();
    // Holds the whole server up for some time, as a busy machine does.
    void stall(int milliseconds);
    QString address() const { return "unix:" + socket_; }
    // Starts a command that is ended with the server.
    void run(const QStringList& command);

private:
    void startPulseAudio();
    void startPipeWire();

    const Kind kind_;
    const QString device_;
    const double drift_;
    const QTemporaryDir folder_{"/tmp/velaCastSound-XXXXXX"}; // whatever TMPDIR says: a socket's path must be short
    const QString socket_ = folder_.filePath("native");
    std::vector<pid_t> processes_;
};

} // namespace vela::testing
