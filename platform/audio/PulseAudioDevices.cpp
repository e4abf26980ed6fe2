#include "platform/audio/PulseAudioDevices.h"

#include "platform/audio/PulseDefaults.h"
#include "platform/audio/PulseStream.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/ThisThread.h"

#include <algorithm>
#include <condition_variable>
#include <optional>
#include <pulse/pulseaudio.h>
#include <set>
#include <thread>

namespace vela {

QByteArray pulseDeviceName(QByteArray uid) {
    for (char& letter : uid)
        if (!isalnum(uint8_t(letter)) && letter != '.' && letter != '-') letter = '_';
    return uid;
}

struct PulseAudioDevices::Runners {
    struct Runner {
        AudioDeviceId id;
        Direction direction;
        AudioDeviceProc proc;
        AudioDeviceReadiness isReady;
        std::atomic<double> lastMove = hostSeconds(); // it has called, or was not there
        std::unique_ptr<PulseStream> stream;
    };
    std::mutex mutex;
    std::vector<std::shared_ptr<Runner>> all;
};

// Follows the server's list of devices, on a thread of its own.
class PulseAudioDevices::Connection {
public:
    explicit Connection(PulseAudioDevices& owner) : owner_(owner), thread_([this] { run(); }) {}

    ~Connection() {
        {
            std::lock_guard lock(mutex_);
            isStopping_ = true;
            if (loop_) pa_mainloop_wakeup(loop_);
        }
        changed_.notify_all();
        thread_.join();
    }

    // Returns when the first list is there, or there is no server.
    void waitForAnswer() {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, std::chrono::seconds(2), [this] { return hasAnswer_; });
    }

private:
    void run() {
        nameThread("SoundServer");
        for (bool mayStartServer = true;; mayStartServer = false) {
            if (serve(mayStartServer)) continue;
            answer({});
            std::unique_lock lock(mutex_);
            if (changed_.wait_for(lock, std::chrono::seconds(1), [this] { return isStopping_; })) return;
        }
    }

    // Until the server or the owner goes. True: a new connection is to take over.
    bool serve(bool mayStartServer) {
        isAsking_ = askAgain_ = false;
        pa_mainloop* const loop = pa_mainloop_new();
        context_ = loop ? pa_context_new(pa_mainloop_get_api(loop), "velaCast") : nullptr;
        if (!context_) { // out of memory or files; the library would end the program
            if (loop) pa_mainloop_free(loop);
            return false;
        }
        pa_context_set_state_callback(
            context_, [](pa_context*, void* self) { static_cast<Connection*>(self)->stateChanged(); }, this);
        defaults_.emplace(loop, context_, true);
        const auto& server = owner_.server_;
        pa_context_connect(context_, server.isEmpty() ? nullptr : server.constData(),
                           mayStartServer ? PA_CONTEXT_NOFLAGS : PA_CONTEXT_NOAUTOSPAWN, nullptr);
        bool areDefaultsKnown = true;
        while (show(loop) && (areDefaultsKnown = defaults_->areKnown()) &&
               PA_CONTEXT_IS_GOOD(pa_context_get_state(context_))) {
            if (pa_mainloop_prepare(loop, 1'000'000) < 0 || pa_mainloop_poll(loop) < 0 ||
                pa_mainloop_dispatch(loop) < 0)
                break;
            owner_.reviveStreams();
            owner_.findStuckDevices();
        }
        show(nullptr);
        defaults_.reset();
        pa_context_set_state_callback(context_, nullptr, nullptr);
        pa_context_disconnect(context_);
        pa_context_unref(context_);
        pa_mainloop_free(loop);
        return !areDefaultsKnown;
    }

    // Lets the destructor wake the loop; false when it has already run.
    bool show(pa_mainloop* loop) {
        std::lock_guard lock(mutex_);
        loop_ = loop;
        return !isStopping_;
    }

    void stateChanged() {
        if (pa_context_get_state(context_) != PA_CONTEXT_READY) return;
        pa_context_set_subscribe_callback(
            context_,
            [](pa_context*, pa_subscription_event_type_t, uint32_t, void* self) {
                static_cast<Connection*>(self)->ask();
            },
            this);
        // What is plugged into a socket is told as a change of its card.
        const auto events = PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE | PA_SUBSCRIPTION_MASK_SERVER |
                            PA_SUBSCRIPTION_MASK_CARD;
        done(pa_context_subscribe(context_, pa_subscription_mask_t(events), nullptr, nullptr));
        ask();
    }

    static void done(pa_operation* operation) {
        if (operation) pa_operation_unref(operation);
    }

    // The answers come in the order of the questions.
    void ask() {
        if (isAsking_) {
            askAgain_ = true;
            return;
        }
        isAsking_ = true;
        defaults_->compareSoon();
        told_ = {};
        done(pa_context_get_server_info(
            context_,
            [](pa_context*, const pa_server_info* info, void* self) {
                auto& told = static_cast<Connection*>(self)->told_;
                if (!info) return;
                told.defaultOutput = QString::fromUtf8(info->default_sink_name);
                told.defaultInput = QString::fromUtf8(info->default_source_name);
            },
            this));
        done(pa_context_get_sink_info_list(
            context_,
            [](pa_context*, const pa_sink_info* info, int, void* self) {
                if (info) static_cast<Connection*>(self)->add(*info, &AudioDeviceInfo::outputChannels);
            },
            this));
        done(pa_context_get_source_info_list(
            context_,
            [](pa_context*, const pa_source_info* info, int, void* self) {
                if (info)
                    static_cast<Connection*>(self)->add(*info, &AudioDeviceInfo::inputChannels);
                else
                    static_cast<Connection*>(self)->finishAsking();
            },
            this));
    }

    template <typename Info> void add(const Info& info, int AudioDeviceInfo::*channels) {
        // Our own virtual devices have UIDs with letters that the server takes out of names.
        const char* const ownUid = pa_proplist_gets(info.proplist, "velaCast.uid");
        const QString uid = QString::fromUtf8(ownUid && pulseDeviceName(ownUid) == info.name ? ownUid : info.name);
        // One that plays and records is told of twice.
        const auto known = std::ranges::find(told_.devices, uid, &AudioDeviceInfo::uid);
        AudioDeviceInfo& device = known == told_.devices.end() ? told_.devices.emplace_back() : *known;
        device.uid = uid;
        device.serverName = info.name;
        device.name = QString::fromUtf8(info.description);
        device.place = QString::fromUtf8(pa_proplist_gets(info.proplist, "sysfs.path"));
        device.sampleRate = info.sample_spec.rate;
        device.*channels = info.sample_spec.channels;
        device.isSilenced |= info.mute || pa_cvolume_is_muted(&info.volume);
        device.isEmptySocket |= info.n_ports > 0 && std::all_of(info.ports, info.ports + info.n_ports, [](auto* port) {
                                    return port->available == PA_PORT_AVAILABLE_NO;
                                });
        for (int i = 0; i < info.channel_map.channels; ++i) {
            if (info.channel_map.map[i] == PA_CHANNEL_POSITION_FRONT_LEFT) device.preferredStereoPair[0] = i + 1;
            if (info.channel_map.map[i] == PA_CHANNEL_POSITION_FRONT_RIGHT) device.preferredStereoPair[1] = i + 1;
        }
    }

    void finishAsking() {
        isAsking_ = false;
        answer(std::move(told_));
        if (std::exchange(askAgain_, false)) ask();
    }

    struct Told {
        std::vector<AudioDeviceInfo> devices;
        QString defaultOutput, defaultInput;
    };
    void answer(Told told) {
        owner_.setDevices(std::move(told.devices), told.defaultOutput, told.defaultInput);
        std::lock_guard lock(mutex_);
        hasAnswer_ = true;
        changed_.notify_all();
    }

    PulseAudioDevices& owner_;
    std::mutex mutex_; // guards the next four
    std::condition_variable changed_;
    bool isStopping_ = false, hasAnswer_ = false;
    pa_mainloop* loop_ = nullptr;

    pa_context* context_ = nullptr; // this and the rest are the thread's
    std::optional<PulseDefaults> defaults_;
    bool isAsking_ = false, askAgain_ = false;
    Told told_;
    std::thread thread_; // last: it uses the others
};

PulseAudioDevices::PulseAudioDevices(const QString& server)
    : server_(server.toUtf8()),
      runners_(std::make_shared<Runners>()),
      connection_(std::make_unique<Connection>(*this)) {
    connection_->waitForAnswer();
}

PulseAudioDevices::~PulseAudioDevices() {
    connection_.reset();
}

Token PulseAudioDevices::begin(AudioDeviceId id, Direction direction, AudioDeviceProc proc,
                               AudioDeviceReadiness isReady) {
    auto runner = std::make_shared<Runners::Runner>();
    runner->id = id;
    runner->direction = direction;
    runner->proc = [proc = std::move(proc), runner = runner.get()](auto& time, uint32_t frames, auto& buffers) {
        runner->lastMove = hostSeconds();
        proc(time, frames, buffers);
    };
    runner->isReady = std::move(isReady);
    {
        std::lock_guard lock(runners_->mutex);
        runners_->all.push_back(runner);
    }
    reviveStreams();
    return Token([runners = runners_, runner] {
        std::lock_guard lock(runners->mutex);
        std::erase(runners->all, runner);
        runner->stream.reset();
    });
}

void PulseAudioDevices::reviveStreams() {
    std::lock_guard lock(runners_->mutex);
    for (const auto& runner : runners_->all) {
        if (runner->stream && !runner->stream->hasEnded()) continue;
        runner->stream.reset();
        if (const auto info = device(runner->id))
            runner->stream =
                std::make_unique<PulseStream>(server_, *info, runner->direction, runner->proc, runner->isReady);
    }
}

void PulseAudioDevices::findStuckDevices() {
    constexpr double patience = 3; // s
    std::set<std::pair<AudioDeviceId, Direction>> stuck;
    std::unique_lock lock(runners_->mutex);
    for (const auto& runner : runners_->all) {
        if (!isAlive(runner->id)) runner->lastMove = hostSeconds();
        if (hostSeconds() > runner->lastMove + patience) stuck.insert({runner->id, runner->direction});
    }
    lock.unlock();
    for (const auto& info : devices())
        for (const auto direction : {Output, Input}) setStuck(info.id, direction, stuck.contains({info.id, direction}));
}

} // namespace vela
