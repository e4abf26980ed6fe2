#include "extension/audiodriver/PipeWireSource.h"

#include "extension/audiodriver/AudioRingReader.h"
#include "extension/audiodriver/SoundServerModules.h"
#include "platform/audio/PulseAudioDevices.h"

#include <algorithm>
#include <spa/param/audio/format-utils.h>

namespace vela {

namespace {

constexpr uint32_t LongestReserve = AudioRingLayout::LongestStore; // frames
constexpr double Smoothing = 0.01;                                 // of each cycle's measurement
constexpr double CorrectionFrames = 480'000; // some ten seconds, in which a deviation is made good
constexpr double LargestCorrection = 0.005;

} // namespace

PipeWireSource::PipeWireSource(const HYAudioSharedMemoryRingBufferClient& client, AudioRingReader& ring) : ring_(ring) {
    // Texts come from other programs; programs that read the node's may end at one that is no UTF-8.
    const QByteArray uid = QString::fromUtf8(client.uid).toUtf8(), title = QString::fromUtf8(client.name).toUtf8();
    pw_properties* properties = pw_properties_new(
        PW_KEY_MEDIA_CLASS, "Audio/Source", PW_KEY_NODE_NAME, pulseDeviceName(client.uid).constData(),
        PW_KEY_NODE_DESCRIPTION, title.constData(), PW_KEY_NODE_VIRTUAL, "true", PW_KEY_DEVICE_ICON_NAME,
        "audio-input-microphone", SoundServerModules::Mark, uid.constData(), nullptr);
    static const pw_stream_events events{.version = PW_VERSION_STREAM_EVENTS,
                                         .io_changed =
                                             [](void* self, uint32_t id, void* area, uint32_t) {
                                                 if (id == SPA_IO_RateMatch)
                                                     static_cast<PipeWireSource*>(self)->rateMatch_ =
                                                         static_cast<spa_io_rate_match*>(area);
                                             },
                                         .process = [](void* self) { static_cast<PipeWireSource*>(self)->process(); }};
    uint8_t room[512];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(room, sizeof room);
    spa_audio_info_raw format{.format = SPA_AUDIO_FORMAT_F32,
                              .rate = uint32_t(client.sampleRate),
                              .channels = AudioRingReader::Channels,
                              .position = {SPA_AUDIO_CHANNEL_FL, SPA_AUDIO_CHANNEL_FR}};
    node_.publish(title.constData(), properties, spa_format_audio_raw_build(&builder, SPA_PARAM_EnumFormat, &format),
                  PW_STREAM_FLAG_MAP_BUFFERS | PW_STREAM_FLAG_RT_PROCESS, events, this);
}

void PipeWireSource::process() {
    pw_buffer* taken = pw_stream_dequeue_buffer(node_.stream());
    wasHeard_ = true;
    if (!taken) return;
    const spa_data& data = taken->buffer->datas[0];
    const uint32_t room = data.data ? data.maxsize / AudioRingReader::BytesPerFrame : 0,
                   frames = taken->requested ? uint32_t(std::min<uint64_t>(taken->requested, room)) : room;
    const std::span<float> sound(static_cast<float*>(data.data), size_t(frames) * AudioRingReader::Channels);
    auto rest = sound;
    const bool isThere = prepare(frames);
    while (isThere && !rest.empty()) {
        const auto next = ring_.peek();
        if (next.empty()) break;
        const size_t count = std::min(next.size(), rest.size());
        std::copy_n(next.begin(), count, rest.begin());
        ring_.consume(count);
        rest = rest.subspan(count);
    }
    std::ranges::fill(rest, 0.f);
    *data.chunk = {.size = uint32_t(sound.size_bytes()), .stride = int32_t(AudioRingReader::BytesPerFrame)};
    pw_stream_queue_buffer(node_.stream(), taken);
}

// Whether the ring has the next frames. Whoever comes hears the newest sound, not what was played before. The
// application stores its sound in pieces of any size: when one comes too late, more is kept from there on.
bool PipeWireSource::prepare(uint32_t frames) {
    uint64_t waiting = ring_.waitingFrames();
    if (waiting > frames + reserve_ + LongestReserve) {
        reserve_ = FirstReserve;
        ring_.consume((waiting - frames - reserve_) * AudioRingReader::Channels);
        waiting = frames + reserve_;
        waiting_ = reserve_;
        isGathering_ = false;
    }
    if (isGathering_ && waiting < frames + reserve_) return false;
    if (waiting < frames) {
        reserve_ = std::clamp(reserve_ * 2, FirstReserve, LongestReserve);
        isGathering_ = true;
        return false;
    }
    if (std::exchange(isGathering_, false)) waiting_ = reserve_;
    waiting_ += (double(waiting - frames) - waiting_) * Smoothing;
    if (spa_io_rate_match* match = rateMatch_) {
        const double excess = (waiting_ - reserve_) / CorrectionFrames;
        match->rate = 1 - std::clamp(excess, -LargestCorrection, LargestCorrection);
        match->flags |= SPA_IO_RATE_MATCH_FLAG_ACTIVE;
    }
    return true;
}

} // namespace vela
