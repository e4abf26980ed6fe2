#include "platform/pipewire/PipeWireNode.h"

namespace vela {

PipeWireNode::PipeWireNode(const char* settings) {
    preparePipeWire();
    loop_ = pw_thread_loop_new("PipeWire", nullptr);
    if (loop_) context_ = makePipeWireContext(pw_thread_loop_get_loop(loop_), settings);
    if (context_) core_ = pw_context_connect(context_.get(), nullptr, 0);
}

PipeWireNode::~PipeWireNode() {
    if (loop_) pw_thread_loop_stop(loop_);
    if (stream_) pw_stream_destroy(stream_);
    if (core_) pw_core_disconnect(core_);
    context_.reset();
    if (loop_) pw_thread_loop_destroy(loop_);
}

void PipeWireNode::publish(const char* title, pw_properties* properties, const spa_pod* format, int flags,
                           const pw_stream_events& events, void* data) {
    if (!core_) return pw_properties_free(properties);
    stream_ = pw_stream_new(core_, title, properties);
    if (!stream_) return;
    static const pw_stream_events states{
        .version = PW_VERSION_STREAM_EVENTS,
        .state_changed = [](void* hasFailed, pw_stream_state, pw_stream_state state, const char*) {
            if (state == PW_STREAM_STATE_ERROR || state == PW_STREAM_STATE_UNCONNECTED)
                *static_cast<std::atomic<bool>*>(hasFailed) = true;
        }};
    pw_stream_add_listener(stream_, &stateHook_, &states, &hasFailed_);
    pw_stream_add_listener(stream_, &hook_, &events, data);
    if (pw_stream_connect(stream_, PW_DIRECTION_OUTPUT, PW_ID_ANY, pw_stream_flags(flags), &format, 1) < 0 ||
        pw_thread_loop_start(loop_) < 0)
        hasFailed_ = true;
}

} // namespace vela
