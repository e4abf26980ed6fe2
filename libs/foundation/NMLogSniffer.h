#pragma once

#include <atomic>
#include <mutex>
#include <sys/types.h>

namespace vela {

// Catches all that the process, its libraries and its children write to standard error, and hands it on unchanged. One
// for the process; the capture begins with the first call of sharedLogSniffer and lasts until the process ends. A
// crash waits for what was written before it.
class NMLogSniffer {
public:
    // Gets the bytes in their order, one call at a time and on any thread. Writing to standard error in here can block
    // for ever.
    using Callback = void (*)(const NMLogSniffer& sniffer, const char* bytes, size_t length);

    static NMLogSniffer& sharedLogSniffer();

    void setCallback(Callback callback) { callback_ = callback; }
    // Standard error as it was before.
    int origStdErrFD() const { return origStdErrFD_; }

    // So much is waiting to be handed on that those who write may soon have to wait.
    bool isFallingBehind() const;
    // Hands on what was written before the call. Gives up after a second against those who never stop writing.
    void drain();
    // The end: standard error is what it was, and everything written until then has been handed on.
    void finishLogging();

private:
    NMLogSniffer();
    void start();
    void run();
    ssize_t routeChunk();
    int waitingBytes() const;
    void waitUntilRouted() const;
    void restoreStandardError();

    int origStdErrFD_ = -1, readEnd_ = -1;
    const pid_t process_; // a fork of it has the same pipe, and must leave it alone
    std::atomic<Callback> callback_{nullptr};
    std::mutex routing_;                 // from reading a chunk until it is handed on
    std::atomic<bool> isRouting_{false}; // the same, for who must not lock
    char buffer_[16384];
};

// Installed with the capture: what no thread has caught gets into the log before the process ends.
void NMUncaughtExceptionHandler();

} // namespace vela
