#include "capture/PlayedSound.h"

#include "capture/CaptureRun.h"

#include <QFile>
#include <pulse/pulseaudio.h>

namespace vela {

namespace {

constexpr pa_sample_spec Format{PA_SAMPLE_FLOAT32NE, 48000, 2};
constexpr int FrameBytes = 2 * sizeof(float), BufferFrames = 512, BufferBytes = BufferFrames * FrameBytes;

bool descendsFrom(int process, int ancestor) {
    while (process > 1 && process != ancestor) {
        QFile file(QStringLiteral("/proc/%1/stat").arg(process));
        const QByteArray line = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
        process = line.mid(line.lastIndexOf(')') + 2).split(' ').value(1).toInt();
    }
    return process > 1;
}

// One connection to the server. All of it runs on the stream's thread.
class Listener {
public:
    explicit Listener(const PlayedSoundRequest& request) : request_(request) {
        pa_context_set_state_callback(context_, call<&Listener::contextChanged>, this);
        pa_context_set_subscribe_callback(
            context_, [](pa_context*, pa_subscription_event_type_t, uint32_t, void* self) { of(self).ask(); }, this);
        pa_context_connect(context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr);
    }
    ~Listener() {
        listenTo({});
        pa_context_disconnect(context_);
        pa_context_unref(context_);
        pa_mainloop_free(loop_);
    }
    Listener(const Listener&) = delete;

    Result<void> run(const Alarm& alarm) {
        constexpr int longestTurn = 20'000; // microseconds
        while (alarm.wait(-1, Seconds(0)) != Alarm::Rung) {
            if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(context_)) || pa_mainloop_prepare(loop_, longestTurn) < 0 ||
                pa_mainloop_poll(loop_) < 0 || pa_mainloop_dispatch(loop_) < 0)
                return captureError(CaptureFault::Missing, QStringLiteral("There is no sound server."));
        }
        return {};
    }

private:
    // An output's monitor, or one stream that is played, or neither.
    struct Target {
        QByteArray monitor;
        uint32_t played = PA_INVALID_INDEX;
        bool operator==(const Target&) const = default;
    };

    static Listener& of(void* self) { return *static_cast<Listener*>(self); }
    template <auto member> static void call(pa_context*, void* self) { (of(self).*member)(); }
    static void send(pa_operation* operation) {
        if (operation) pa_operation_unref(operation);
    }

    void contextChanged() {
        if (pa_context_get_state(context_) != PA_CONTEXT_READY) return;
        const int changes = request_.process ? PA_SUBSCRIPTION_MASK_SINK_INPUT
                                             : PA_SUBSCRIPTION_MASK_SERVER | PA_SUBSCRIPTION_MASK_SINK;
        send(pa_context_subscribe(context_, pa_subscription_mask_t(changes), nullptr, nullptr));
        ask();
    }

    void ask() {
        const auto toldOfServer = [](pa_context*, const pa_server_info* info, void* self) {
            const bool hasOutput = info && info->default_sink_name;
            of(self).listenTo({hasOutput ? QByteArray(info->default_sink_name) + ".monitor" : QByteArray()});
        };
        if (!request_.process) return send(pa_context_get_server_info(context_, toldOfServer, this));
        process_ = request_.process();
        send(pa_context_get_sink_input_info_list(
            context_, [](pa_context*, const pa_sink_input_info* info, int, void* self) { of(self).toldOf(info); },
            this));
    }

    // Null ends the list.
    void toldOf(const pa_sink_input_info* played) {
        if (!played) return listenTo(std::exchange(found_, {}));
        const int owner = QByteArray(pa_proplist_gets(played->proplist, PA_PROP_APPLICATION_PROCESS_ID)).toInt();
        if (!played->corked && descendsFrom(owner, process_)) found_.played = played->index;
    }

    void listenTo(const Target& target) {
        if (target == target_ && stream_ && PA_STREAM_IS_GOOD(pa_stream_get_state(stream_))) return;
        if (stream_) {
            pa_stream_set_read_callback(stream_, nullptr, nullptr);
            pa_stream_disconnect(stream_);
            pa_stream_unref(std::exchange(stream_, nullptr));
        }
        target_ = target;
        if (target == Target() || !(stream_ = pa_stream_new(context_, "Desktop sound", &Format, nullptr))) return;
        if (request_.process) pa_stream_set_monitor_stream(stream_, target.played);
        pa_stream_set_read_callback(
            stream_, [](pa_stream*, size_t, void* self) { of(self).read(); }, this);
        const pa_buffer_attr sizes{~0u, ~0u, ~0u, ~0u, BufferBytes};
        // Were it moved when its output goes, it might come to hear a microphone.
        pa_stream_connect_record(stream_, request_.process ? nullptr : target.monitor.constData(), &sizes,
                                 pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE));
    }

    void read() {
        const void* data = nullptr;
        for (size_t bytes = 0; pa_stream_peek(stream_, &data, &bytes) == 0 && bytes > 0; pa_stream_drop(stream_))
            if (data) heard_.append(static_cast<const char*>(data), qsizetype(bytes));
        const auto format = AudioStreamDescription::interleaved(Format.rate, Format.channels, 32, true);
        for (; heard_.size() >= BufferBytes; heard_.remove(0, BufferBytes))
            request_.sound(SampleBuffer::audio(format, BufferFrames, heard_.first(BufferBytes),
                                               MediaTime::fromNanoseconds(hostTime())));
    }

    const PlayedSoundRequest& request_;
    pa_mainloop* const loop_ = pa_mainloop_new();
    pa_context* const context_ = pa_context_new(pa_mainloop_get_api(loop_), "velaCast");
    pa_stream* stream_ = nullptr;
    Target target_, found_;
    int process_ = 0;
    QByteArray heard_; // less than a buffer, between reads
};

} // namespace

Token capturePlayedSound(PlayedSoundRequest request, CaptureReceiver receiver) {
    return CaptureRun::start(QStringLiteral("Desktop sound"), std::move(receiver),
                             [request](CaptureRun& run) { return Listener(request).run(run.alarm()); });
}

} // namespace vela
