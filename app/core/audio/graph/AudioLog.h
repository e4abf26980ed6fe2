#pragma once

#include "platform/audio/AudioBufferList.h"
#include "platform/threads/Log.h"

#include <source_location>

namespace vela {

// Logs what failed, with the status in place of %1 and the calling function and line behind it. Hands the status on.
inline AudioStatus logAudioError(AudioStatus status, const QString& message, int level = 1,
                                 std::source_location from = std::source_location::current()) {
    if (status)
        velaLog(LogAudio, level,
                message.arg(status) + QStringLiteral(", %1:%2").arg(from.function_name()).arg(from.line()));
    return status;
}
inline AudioStatus logAudioError(AudioStatus status, const char* message, int level = 1,
                                 std::source_location from = std::source_location::current()) {
    return status ? logAudioError(status, QString::fromUtf8(message), level, from) : status;
}

} // namespace vela
