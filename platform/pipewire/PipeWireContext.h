#pragma once

#include <memory>
#include <pipewire/pipewire.h>

namespace vela {

// Before the first loop: without it there is none.
void preparePipeWire();

struct PipeWireContextEnd {
    void operator()(pw_context* context) const;
};
// Goes before its loop and after its connection.
using PipeWireContext = std::unique_ptr<pw_context, PipeWireContextEnd>;

// Null if there can be none. With "client-rt.conf" the context's own thread runs in real time.
PipeWireContext makePipeWireContext(pw_loop* loop, const char* settings = "client.conf");

} // namespace vela
