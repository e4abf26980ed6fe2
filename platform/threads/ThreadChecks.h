#pragma once

#include "platform/threads/Queue.h"

#include <source_location>

// Checks that a function runs where its header says. A broken promise ends a test program, and what that starts, with a
// message; the released program logs each such place once and goes on.

namespace vela {

// The caller runs on the main thread, or on one that stands in for it.
void requireMainThread(std::source_location place = std::source_location::current());
// The caller runs on that queue, or inside a `sync` made from it.
void requireCurrent(const Queue& queue, std::source_location place = std::source_location::current());
// For everything else that a function may want, such as a lock that its caller holds.
void requirePromise(bool isKept, const char* promise, std::source_location place = std::source_location::current());

// While one lives, its thread counts as the main one. For a thread that makes something which nobody else knows yet,
// such as a show that is being read.
class MainThreadStandIn {
public:
    MainThreadStandIn();
    ~MainThreadStandIn();
    MainThreadStandIn(const MainThreadStandIn&) = delete;
    MainThreadStandIn& operator=(const MainThreadStandIn&) = delete;
};

} // namespace vela
