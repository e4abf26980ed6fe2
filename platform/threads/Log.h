#pragma once

#include <QString>
#include <cstdint>

// The log. Each message has a domain and a level: 1 is always written, 2 are errors and warnings, 3 tells progress,
// 4 and more are traces. A message is written when the domain's level is at least its own; a suppressed one costs one
// load and one compare. Everything is written to standard error, which the open log file captures.

namespace vela {

enum LogDomain : int {
    LogDevices,
    LogSources,
    LogLoading,
    LogSaving,
    LogRendering,
    LogAudio,
    LogMovies,
    LogRecording,
    LogUndo,
    LogPasteboard,
    LogTriggers,
    LogExport,
    LogMiscellaneous,
    LogCompositions,
    LogStreaming,
    LogAccounts,
    LogGeneral = 127
};

extern "C" int64_t sDomainLevel[128];

inline bool logs(int domain, int level) {
    return level <= 1 || __atomic_load_n(&sDomainLevel[domain], __ATOMIC_RELAXED) >= level;
}

// Writes one line with date, process and thread to standard error. Call it through velaLog.
void logMessage(const QString& text);

} // namespace vela

// velaLog(LogAudio, 2, QStringLiteral("No device %1").arg(name)): the text is only made when the message is written,
// and by code that lies out of the way of what is around.
#define velaLog(domain, level, ...)                                                                                    \
    (::vela::logs(domain, level) ? [&]() __attribute__((cold, noinline)) { ::vela::logMessage(__VA_ARGS__); }()        \
                                 : void())
