#pragma once

#include <QString>
#include <QTemporaryDir>
#include <sys/types.h>

namespace vela::testing {

// A sound server of our own, with one device, "nowhere", that plays into nothing. Programs that are started meanwhile
// find it as theirs.
class SoundServer {
public:
    SoundServer() { start(); }
    ~SoundServer();

    void start(); // a failure is a test's failure
    void stop();
    QString address() const { return "unix:" + socket_; }

private:
    const QTemporaryDir folder_;
    const QString socket_ = folder_.filePath("native");
    pid_t server_ = 0;
};

} // namespace vela::testing
