#include "platform/pipewire/PipeWireContext.h"

#include <chrono>
#include <mutex>
#include <thread>

namespace vela {

namespace {

// A call reaches the context's own thread only once that one runs its loop; before, the caller runs it itself.
int noteThread(spa_loop*, bool, uint32_t, const void*, size_t, void* thread) {
    *static_cast<pthread_t*>(thread) = pthread_self();
    return 0;
}

} // namespace

// PipeWire joins the context's thread, which sleeps for ever if it was told to stop while it was just starting.
void PipeWireContextEnd::operator()(pw_context* context) const {
    pthread_t runner = pthread_self();
    while (pw_data_loop_invoke(pw_context_get_data_loop(context), noteThread, 0, nullptr, 0, true, &runner) >= 0 &&
           pthread_equal(runner, pthread_self()))
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    pw_context_destroy(context);
}

void preparePipeWire() {
    static std::once_flag once;
    std::call_once(once, [] { pw_init(nullptr, nullptr); });
}

PipeWireContext makePipeWireContext(pw_loop* loop, const char* settings) {
    return PipeWireContext(loop ? pw_context_new(loop, pw_properties_new(PW_KEY_CONFIG_NAME, settings, nullptr), 0)
                                : nullptr);
}

} // namespace vela
