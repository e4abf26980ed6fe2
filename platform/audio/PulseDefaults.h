#pragma once

#include "platform/threads/HostClock.h"

#include <string>

struct pa_context;
struct pa_mainloop;
struct pa_server_info;

namespace vela {

// Finds out when a connection has lost track of the default devices: while any program connects to PipeWire, a change
// of them reaches none of the others, and they are never told later. All of it runs on the connection's thread.
class PulseDefaults {
public:
    // The connection ends right after this object, and its loop later. `wantsInput`: the default input matters, too.
    PulseDefaults(pa_mainloop* loop, pa_context* connection, bool wantsInput)
        : loop_(loop), connection_(connection), wantsInput_(wantsInput) {}
    ~PulseDefaults() { close(); }
    PulseDefaults(const PulseDefaults&) = delete;

    // Asks a new connection for them a moment later, and with PipeWire now and then from there on. To be called when
    // this one is ready, and at each event.
    void compareSoon();
    // To be looked at in each turn of the loop. False: only a new connection will do.
    bool areKnown();

private:
    struct Names {
        std::string output, input;
        bool operator==(const Names&) const = default;
    };
    void ask(pa_context* context);
    void told(const pa_context* context, const pa_server_info& info);
    void close();

    pa_mainloop* const loop_;
    pa_context *const connection_, *newer_ = nullptr;
    const bool wantsInput_;
    Clock::time_point due_ = Clock::time_point::max();
    Names newest_;
    bool areKnown_ = true;
};

} // namespace vela
