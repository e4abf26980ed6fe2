// Other programs that send streams to this machine.
#pragma once

#include "platform/data/ChildProcess.h"

#include <QCoreApplication>
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace vela::testing {

inline int unusedPort(int type = SOCK_DGRAM) {
    const int probe = socket(AF_INET, type, 0);
    sockaddr_in address{.sin_family = AF_INET};
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(probe, reinterpret_cast<sockaddr*>(&address), size), 0);
    getsockname(probe, reinterpret_cast<sockaddr*>(&address), &size);
    close(probe);
    return ntohs(address.sin_port);
}

// A shell command that is run again whenever it ends, as an encoder would, until it is dropped: then it is killed.
inline std::unique_ptr<ChildProcess> keepSending(const QString& command) {
    const QString script = "trap 'kill -9 0' TERM; while :; do (trap '' TERM; " + command + ") & wait; sleep 0.3; done";
    return ChildProcess::start({.program = "sh", .arguments = {"-c", script}, .onOutput = [](const QByteArray&) {}})
        .value();
}

inline QString srtSender(const QString& film, const QString& url) {
    return "ffmpeg -v quiet -re -stream_loop -1 -i " + film + " -c copy -f mpegts '" + url + "'";
}

inline QString rtspCamera(const QString& film, int port) {
    return QStringLiteral("%1/vela_rtsp_server %2 %3").arg(QCoreApplication::applicationDirPath()).arg(port).arg(film);
}

} // namespace vela::testing
