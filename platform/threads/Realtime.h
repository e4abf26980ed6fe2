#pragma once

namespace vela {

// Marks the calling thread, while it lives, as one that must not allocate, free, lock, log or wait. Tests count what
// such threads do all the same (platform/testing/traps/RealtimeTraps.h). Also has the processor take the tiniest floats
// for zero: they would cost a hundred times as much. Scopes nest.
class RealtimeScope {
public:
    RealtimeScope();
    ~RealtimeScope();
    RealtimeScope(const RealtimeScope&) = delete;
    RealtimeScope& operator=(const RealtimeScope&) = delete;

private:
    unsigned floatMode_;
};

bool isInRealtimeScope();

// How many messages such threads have written to the log since the start.
int logsInRealtimeScope();
// For the log.
void noteLogMessage();

} // namespace vela
