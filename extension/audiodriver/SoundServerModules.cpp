#include "audiodriver/SoundServerModules.h"

#include "threads/Log.h"

#include <pulse/pulseaudio.h>

namespace vela {

namespace {

// What was unloaded keeps its name for a moment.
constexpr int Tries = 10;
constexpr double TryAgainAfter = 0.2; // s

} // namespace

struct SoundServerModules::Module {
    SoundServerModules* owner;
    QByteArray name, arguments;
    uint32_t index = PA_INVALID_INDEX;
    bool isLoading = false, isWanted = true;
    int triesLeft = Tries;
};

namespace {

struct Lock {
    explicit Lock(pa_threaded_mainloop* loop) : loop(loop) { pa_threaded_mainloop_lock(loop); }
    ~Lock() { pa_threaded_mainloop_unlock(loop); }
    pa_threaded_mainloop* loop;
};

void done(pa_operation* operation) {
    if (operation) pa_operation_unref(operation);
}

} // namespace

SoundServerModules::SoundServerModules() : loop_(pa_threaded_mainloop_new()) {
    pa_threaded_mainloop_start(loop_);
    const Lock lock(loop_);
    connect();
}

SoundServerModules::~SoundServerModules() {
    {
        const Lock lock(loop_);
        // What was asked for before is sent out.
        const auto wake = [](pa_context*, void* loop) {
            pa_threaded_mainloop_signal(static_cast<pa_threaded_mainloop*>(loop), 0);
        };
        pa_operation* sending = isReady_ ? pa_context_drain(context_, wake, loop_) : nullptr;
        while (sending && isReady_ && pa_operation_get_state(sending) == PA_OPERATION_RUNNING)
            pa_threaded_mainloop_wait(loop_);
        done(sending);
    }
    pa_threaded_mainloop_stop(loop_); // first: it may be about to connect anew
    pa_context_set_state_callback(context_, nullptr, nullptr);
    pa_context_disconnect(context_);
    pa_context_unref(context_);
    pa_threaded_mainloop_free(loop_);
}

void SoundServerModules::connect() {
    context_ = pa_context_new(pa_threaded_mainloop_get_api(loop_), "velaCast");
    pa_context_set_state_callback(
        context_, [](pa_context*, void* self) { static_cast<SoundServerModules*>(self)->stateChanged(); }, this);
    if (pa_context_connect(context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0 &&
        pa_context_get_state(context_) == PA_CONTEXT_UNCONNECTED)
        connectLater(); // else the change of its state led there
}

void SoundServerModules::stateChanged() {
    const auto state = pa_context_get_state(context_);
    if (state == PA_CONTEXT_READY) {
        isReady_ = true;
        const auto look = [](pa_context* context, const pa_module_info* info, int, void* self) {
            if (!info)
                static_cast<SoundServerModules*>(self)->loadAll();
            else if (info->argument && strstr(info->argument, Mark))
                done(pa_context_unload_module(context, info->index, nullptr, nullptr));
        };
        done(pa_context_get_module_info_list(context_, look, this));
    } else if (!PA_CONTEXT_IS_GOOD(state)) {
        isReady_ = false;
        std::erase_if(modules_, [](const Module& module) { return !module.isWanted; });
        for (auto& module : modules_) {
            module.index = PA_INVALID_INDEX;
            module.isLoading = false;
            module.triesLeft = Tries;
        }
        pa_threaded_mainloop_signal(loop_, 0);
        connectLater();
    }
}

void SoundServerModules::connectLater() {
    callLater(1, [](SoundServerModules& self) {
        pa_context_set_state_callback(self.context_, nullptr, nullptr);
        pa_context_unref(self.context_);
        self.connect();
    });
}

void SoundServerModules::callLater(double seconds, void (*call)(SoundServerModules&)) {
    struct Call {
        SoundServerModules* self;
        void (*call)(SoundServerModules&);
    };
    timeval time;
    pa_timeval_add(pa_gettimeofday(&time), pa_usec_t(seconds * PA_USEC_PER_SEC));
    pa_mainloop_api* api = pa_threaded_mainloop_get_api(loop_);
    pa_time_event* event = api->time_new(
        api, &time,
        [](pa_mainloop_api* api, pa_time_event* event, const timeval*, void* data) {
            const Call call = *static_cast<Call*>(data);
            api->time_free(event);
            call.call(*call.self);
        },
        new Call{this, call});
    api->time_set_destroy(event, [](pa_mainloop_api*, pa_time_event*, void* data) { delete static_cast<Call*>(data); });
}

void SoundServerModules::loadAll() {
    for (auto& module : modules_)
        if (module.index == PA_INVALID_INDEX && module.triesLeft > 0) load(module);
}

void SoundServerModules::load(Module& module) {
    if (!isReady_ || module.isLoading) return;
    module.isLoading = true;
    done(pa_context_load_module(
        context_, module.name.constData(), module.arguments.constData(),
        [](pa_context*, uint32_t index, void* data) {
            auto* module = static_cast<Module*>(data);
            module->owner->loaded(*module, index);
        },
        &module));
}

void SoundServerModules::loaded(Module& module, uint32_t index) {
    module.isLoading = false;
    module.index = index;
    if (index == PA_INVALID_INDEX && --module.triesLeft > 0)
        callLater(TryAgainAfter, [](SoundServerModules& self) { self.loadAll(); });
    else if (index == PA_INVALID_INDEX)
        velaLog(LogAudio, 1,
                QStringLiteral("The sound server did not take %1 %2: %3")
                    .arg(QString::fromUtf8(module.name), QString::fromUtf8(module.arguments),
                         QString::fromUtf8(pa_strerror(pa_context_errno(context_)))));
    if (!module.isWanted) unload(&module);
}

void SoundServerModules::unload(Module* module) {
    module->isWanted = false;
    if (module->isLoading) return; // later
    if (module->index != PA_INVALID_INDEX) done(pa_context_unload_module(context_, module->index, nullptr, nullptr));
    modules_.remove_if([&](const Module& one) { return &one == module; });
}

Token SoundServerModules::load(const QByteArray& name, const QByteArray& arguments) {
    const Lock lock(loop_);
    Module* module = &modules_.emplace_back(Module{this, name, arguments});
    load(*module);
    return Token([this, module] {
        const Lock lock(loop_);
        unload(module);
    });
}

} // namespace vela
