#include "extension/audiodriver/SoundServerModules.h"

#include "platform/threads/Log.h"

#include <pulse/pulseaudio.h>
#include <unistd.h>

namespace vela {

struct SoundServerModules::Module {
    SoundServerModules* owner;
    QByteArray name, arguments, file, sink;
    uint32_t index = PA_INVALID_INDEX;
    bool isLoading = false, isWanted = true, isRefused = false;
};

struct SoundServerModules::Ending {
    SoundServerModules* owner;
    uint32_t index;
    std::list<Ending>::iterator self;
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
        const auto begin = [](pa_context*, const pa_server_info* info, void* self) {
            if (info) static_cast<SoundServerModules*>(self)->begin(strstr(info->server_name, "PipeWire"));
        };
        done(pa_context_get_server_info(context_, begin, this));
    } else if (!PA_CONTEXT_IS_GOOD(state)) {
        isReady_ = isPipeWire_ = false;
        std::erase_if(modules_, [](const Module& module) { return !module.isWanted; });
        for (auto& module : modules_) {
            module.index = PA_INVALID_INDEX;
            module.isLoading = module.isRefused = false;
        }
        endings_.clear();
        sinks_.clear();
        formerSinks_.clear(); // the next server numbers anew
        players_.clear();
        pa_threaded_mainloop_signal(loop_, 0);
        connectLater();
    }
}

void SoundServerModules::begin(bool isPipeWire) {
    isPipeWire_ = isPipeWire;
    isReady_ = true;
    const auto look = [](pa_context*, const pa_module_info* info, int, void* self) {
        if (!info)
            static_cast<SoundServerModules*>(self)->loadAll();
        else if (info->argument && strstr(info->argument, Mark))
            static_cast<SoundServerModules*>(self)->end(info->index);
    };
    done(pa_context_get_module_info_list(context_, look, this));
}

void SoundServerModules::connectLater() {
    timeval time;
    pa_timeval_add(pa_gettimeofday(&time), PA_USEC_PER_SEC);
    pa_mainloop_api* api = pa_threaded_mainloop_get_api(loop_);
    api->time_new(
        api, &time,
        [](pa_mainloop_api* api, pa_time_event* event, const timeval*, void* data) {
            api->time_free(event);
            auto& self = *static_cast<SoundServerModules*>(data);
            pa_context_set_state_callback(self.context_, nullptr, nullptr);
            pa_context_unref(self.context_);
            self.connect();
        },
        this);
}

void SoundServerModules::loadAll() {
    for (auto& module : modules_)
        if (module.index == PA_INVALID_INDEX && !module.isRefused) load(module);
}

// No module may fail without need: PulseAudio 16 then closes a descriptor of another client, and from there on breaks
// more and more connections. So it gets one only once all that are to go have gone, with their names, and its file too.
void SoundServerModules::load(Module& module) {
    if (!isReady_ || module.isLoading || !endings_.empty()) return;
    if (isPipeWire_ && !module.file.isEmpty()) return;
    module.isLoading = true;
    if (!module.file.isEmpty()) unlink(module.file.constData());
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
    module.isRefused = index == PA_INVALID_INDEX;
    if (module.isRefused)
        velaLog(LogAudio, 1,
                QStringLiteral("The sound server did not take %1 %2: %3")
                    .arg(QString::fromUtf8(module.name), QString::fromUtf8(module.arguments),
                         QString::fromUtf8(pa_strerror(pa_context_errno(context_)))));
    if (!module.isRefused && !module.sink.isEmpty()) bringPlayers(module.sink);
    if (!module.isWanted) unload(&module);
}

void SoundServerModules::bringPlayers(const QByteArray& sink) {
    const auto note = [](pa_context*, const pa_sink_info* info, int, void* self) {
        if (info) static_cast<SoundServerModules*>(self)->sinks_[info->name] = info->index;
    };
    done(pa_context_get_sink_info_by_name(context_, sink.constData(), note, this));
    for (const uint32_t player : std::exchange(players_[sink], {}))
        done(pa_context_move_sink_input_by_name(context_, player, sink.constData(), nullptr, nullptr));
}

// The server answers before it does what it is told next.
void SoundServerModules::notePlayers(const QByteArray& sink) {
    const auto known = sinks_.extract(sink);
    if (!known) return;
    formerSinks_[known.mapped()] = sink;
    const auto note = [](pa_context*, const pa_sink_input_info* info, int, void* data) {
        auto& self = *static_cast<SoundServerModules*>(data);
        const auto former = info ? self.formerSinks_.find(info->sink) : self.formerSinks_.end();
        if (former != self.formerSinks_.end()) self.players_[former->second].push_back(info->index);
    };
    done(pa_context_get_sink_input_info_list(context_, note, this));
}

void SoundServerModules::unload(Module* module) {
    module->isWanted = false;
    if (module->isLoading) return; // later
    if (module->index != PA_INVALID_INDEX) {
        notePlayers(module->sink);
        end(module->index);
    }
    modules_.remove_if([&](const Module& one) { return &one == module; });
}

void SoundServerModules::end(uint32_t index) {
    done(pa_context_unload_module(context_, index, nullptr, nullptr));
    Ending& ending = endings_.emplace_back(Ending{this, index, {}});
    ending.self = std::prev(endings_.end());
    askWhetherItEnded(ending);
}

// The server has said yes before it does it.
void SoundServerModules::askWhetherItEnded(Ending& ending) {
    const auto answer = [](pa_context*, const pa_module_info*, int end, void* data) {
        auto& ending = *static_cast<Ending*>(data);
        SoundServerModules& owner = *ending.owner;
        if (end > 0) return owner.askWhetherItEnded(ending);
        if (end == 0) return;
        owner.endings_.erase(ending.self);
        owner.loadAll();
    };
    done(pa_context_get_module_info(context_, ending.index, answer, &ending));
}

Token SoundServerModules::load(const QByteArray& name, const QByteArray& arguments, const QByteArray& file,
                               const QByteArray& sink) {
    const Lock lock(loop_);
    Module* module = &modules_.emplace_back(Module{this, name, arguments, file, sink});
    load(*module);
    return Token([this, module] {
        const Lock lock(loop_);
        unload(module);
    });
}

} // namespace vela
