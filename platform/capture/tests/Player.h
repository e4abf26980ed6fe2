// Programs that play something at the sound server.
#pragma once

#include "platform/testing/SoundServer.h"

#include <QProcess>

namespace vela::testing {

// Plays one value without end, from a child of its process, as soon as the server has its device.
struct Player : QProcess {
    explicit Player(const QString& byte, const QString& options = {}) {
        start("timeout",
              {"300", "sh", "-c",
               "until tr '\\0' '" + byte + "' </dev/zero | pacat --format=u8 --rate=48000 --latency-msec=50 " +
                   options + "; do sleep 0.2; done"});
        waitForStarted();
    }
    ~Player() override {
        terminate();
        waitForFinished();
    }
};

// Of "sinks", "sink-inputs" …
inline int countOf(const QString& kind) {
    QProcess list;
    list.start("pactl", {"list", "short", kind});
    list.waitForFinished();
    return int(list.readAllStandardOutput().count('\n'));
}

} // namespace vela::testing
