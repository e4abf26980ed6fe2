// Other programs that send streams to this machine.
#pragma once

#include "platform/data/ChildProcess.h"

#include <QCoreApplication>
#include <gtest/gtest.h>

namespace vela::testing {

// A shell command that is run again whenever it ends, as an encoder would, until it is dropped: then it is killed.
inline std::unique_ptr<ChildProcess> keepSending(const QString& command) {
    const QString script = "trap 'kill -9 0' TERM; while :; do (trap '' TERM; " + command + ") & wait; sleep 0.3; done";
    return ChildProcess::start(
               Granted<ChildProcess::Options>::ofProgram(
                   {.program = "sh", .arguments = {"-c", script}, .onOutput = [](const QByteArray&) {}}))
        .value();
}

inline QString srtSender(const QString& film, const QString& url) {
    return "ffmpeg -v quiet -re -stream_loop -1 -i " + film + " -c copy -f mpegts '" + url + "'";
}

inline QString rtspCamera(const QString& film, int port) {
    return QStringLiteral("%1/vela_rtsp_server %2 %3").arg(QCoreApplication::applicationDirPath()).arg(port).arg(film);
}

} // namespace vela::testing
