#include "platform/audio/PulseDefaults.h"

#include <algorithm>
#include <pulse/pulseaudio.h>
#include <utility>

namespace vela {

// Not at once: a new connection is what keeps such a change from others, and most come together with an event.
void PulseDefaults::compareSoon() {
    due_ = std::min(due_, Clock::now() + std::chrono::seconds(1));
}

bool PulseDefaults::areKnown() {
    if (Clock::now() < due_) return areKnown_;
    due_ = Clock::now() + std::chrono::seconds(10); // also when this time nothing comes of it
    close();
    newer_ = pa_context_new(pa_mainloop_get_api(loop_), "velaCast");
    if (!newer_) return areKnown_; // out of memory or files
    pa_context_set_state_callback(
        newer_,
        [](pa_context* context, void* self) {
            if (pa_context_get_state(context) == PA_CONTEXT_READY) static_cast<PulseDefaults*>(self)->ask(context);
        },
        this);
    pa_context_connect(newer_, pa_context_get_server(connection_), PA_CONTEXT_NOAUTOSPAWN, nullptr);
    return areKnown_;
}

void PulseDefaults::ask(pa_context* context) {
    pa_operation* const operation = pa_context_get_server_info(
        context,
        [](pa_context* asked, const pa_server_info* info, void* self) {
            if (info) static_cast<PulseDefaults*>(self)->told(asked, *info);
        },
        this);
    if (operation) pa_operation_unref(operation);
}

// The older connection is asked last: by then it knows all that it will ever be told.
void PulseDefaults::told(const pa_context* context, const pa_server_info& info) {
    const auto text = [](const char* name) { return std::string(name ? name : ""); };
    const Names names{text(info.default_sink_name), wantsInput_ ? text(info.default_source_name) : std::string()};
    if (context == newer_) {
        newest_ = names;
        return ask(connection_);
    }
    areKnown_ = names == newest_;
    close();
    if (text(info.server_name).find("PipeWire") == std::string::npos) due_ = Clock::time_point::max();
}

void PulseDefaults::close() {
    if (!newer_) return;
    pa_context_set_state_callback(newer_, nullptr, nullptr);
    pa_context_disconnect(newer_);
    pa_context_unref(std::exchange(newer_, nullptr));
}

} // namespace vela
