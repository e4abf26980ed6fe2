#pragma once

#include "platform/pipewire/PipeWireContext.h"

#include <atomic>

namespace vela {

// What other programs can record, among PipeWire's nodes. Until it goes its events come on threads of PipeWire's: so it
// is declared after all that they use.
class PipeWireNode {
public:
    // The settings are those of `makePipeWireContext`.
    explicit PipeWireNode(const char* settings = "client.conf");
    ~PipeWireNode();
    PipeWireNode(const PipeWireNode&) = delete;
    PipeWireNode& operator=(const PipeWireNode&) = delete;

    // Shows it, in one format. It watches its state by itself, so `events` leaves that out.
    void publish(const char* title, pw_properties* properties, const spa_pod* format, int flags,
                 const pw_stream_events& events, void* data);
    bool isUsable() const { return stream_ && !hasFailed_; }

    // Null when PipeWire can't be reached.
    pw_thread_loop* loop() const { return loop_; }
    pw_core* core() const { return core_; }
    pw_stream* stream() const { return stream_; }

private:
    pw_thread_loop* loop_ = nullptr;
    PipeWireContext context_;
    pw_core* core_ = nullptr;
    pw_stream* stream_ = nullptr;
    spa_hook stateHook_{}, hook_{};
    std::atomic<bool> hasFailed_ = false;
};

} // namespace vela
