#include "app/core/audio/inputs/HYDeviceAudioSourceGenericSubgraph.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/units/HYAudioUnit.h"
#include "platform/threads/HostClock.h"

namespace vela {

namespace {

constexpr uint32_t MostFrames = 8192, MostChannels = 2;
constexpr AudioStatus WrongChannelCount = 206;
constexpr int MostFailures = 3;

// The buffers of a sample buffer as a list that shows its bytes.
struct View {
    explicit View(const SampleBuffer& buffer) {
        const auto& format = buffer.format->audio;
        const uint32_t count = format.isPlanar() ? format.channelsPerFrame : 1;
        const uint32_t bytes = uint32_t(buffer.data.size()) / std::max(1u, count);
        auto* data = const_cast<char*>(buffer.data.constData()); // only read
        for (uint32_t i = 0; i < count; ++i)
            buffers.push_back({format.isPlanar() ? 1 : format.channelsPerFrame, bytes, data + size_t(i) * bytes});
    }
    AudioBufferList list() { return {uint32_t(buffers.size()), buffers.data()}; }
    std::vector<AudioBuffer> buffers;
};

bool isPlanarFloat(const AudioStreamDescription& format) {
    return format == AudioStreamDescription::planarFloat(format.sampleRate, int(format.channelsPerFrame));
}

} // namespace

HYDeviceAudioSourceGenericSubgraph::HYDeviceAudioSourceGenericSubgraph(HYAudioGraph& graph,
                                                                       const Ref<HYAudioDataProvider>& provider,
                                                                       const QString& deviceIdentifier)
    : HYDeviceAudioSourceGenericSubgraph(graph, provider, deviceIdentifier, Kind()) {}

HYDeviceAudioSourceGenericSubgraph::HYDeviceAudioSourceGenericSubgraph(HYAudioGraph& graph,
                                                                       const Ref<HYAudioDataProvider>& provider,
                                                                       const QString& deviceIdentifier,
                                                                       const Kind& kind,
                                                                       const HYDeviceAudioSourceGenericSubgraph* before)
    : HYAudioInputSubgraph(graph, kind, before),
      provider_(provider),
      deviceIdentifier_(deviceIdentifier),
      converted_(makeAudioBufferList(MostChannels, MostFrames)) {
    if (!before || before->inputSampleRate_ == 0) return;
    framesStored_ = before->framesStored_.load();
    inputSampleRate_ = before->inputSampleRate_.load();
    logAudioError(setInputSampleRate(inputSampleRate_), "ERROR while setting sampling rate to varispeed unit: %1");
}

Ref<HYDeviceAudioSourceGenericSubgraph>
HYDeviceAudioSourceGenericSubgraph::forStampedSound(HYAudioGraph& graph, const Ref<HYAudioDataProvider>& provider) {
    struct Stamped : HYDeviceAudioSourceGenericSubgraph {
        Stamped(HYAudioGraph& graph, const Ref<HYAudioDataProvider>& provider)
            : HYDeviceAudioSourceGenericSubgraph(graph, provider, {}, {.safetyOffset = 0, .isStamped = true}) {}
    };
    return make<Stamped>(graph, provider);
}

void HYDeviceAudioSourceGenericSubgraph::setup() {
    HYAudioInputSubgraph::setup();
    if (const auto provider = provider_.lock()) provider->addAudioDelegate(refOf(this));
}

AudioStatus HYDeviceAudioSourceGenericSubgraph::removeFromMasterGraph() {
    if (const auto provider = provider_.lock()) provider->removeAudioDelegate(this);
    return HYAudioInputSubgraph::removeFromMasterGraph();
}

// Channels

AudioStatus HYDeviceAudioSourceGenericSubgraph::mapChannels(const QList<int>& map) {
    if (map.size() != int(MostChannels)) {
        velaLog(LogAudio, 1, QStringLiteral("ERROR while mapping %1 channels for audio converter.").arg(map.size()));
        return WrongChannelCount;
    }
    std::lock_guard lock(mapMutex_);
    map_ = map;
    mapChanged_ = true;
    return AudioOk;
}

QList<int> HYDeviceAudioSourceGenericSubgraph::channelMap() const {
    std::lock_guard lock(mapMutex_);
    return map_;
}

// Buffers

void HYDeviceAudioSourceGenericSubgraph::providerDidOutputAudioSampleBuffer(HYAudioDataProvider&,
                                                                            const SampleBufferRef& buffer) {
    if (resetRequested() || !buffer || buffer->mediaType() != MediaType::Audio) return;
    if (!adoptSampleRate(buffer->format->audio.sampleRate)) return;
    if (buffer->sampleCount < 1 || buffer->sampleCount > int(MostFrames)) {
        velaLog(LogAudio, 1,
                QStringLiteral("Incoming device buffers emtpy or too big: %1 (MAX:%2)")
                    .arg(buffer->sampleCount)
                    .arg(MostFrames));
        return;
    }
    const auto& format = buffer->format->audio;
    const auto frames = uint32_t(buffer->sampleCount);
    if (frames != std::exchange(lastFrames_, frames))
        velaLog(LogAudio, 3, QStringLiteral("Reconfiguring inputDeviceFramebufferSize: %1").arg(frames));
    const uint32_t channels = std::min(format.channelsPerFrame, MostChannels);
    if (isPlanarFloat(format)) {
        static const std::vector<float> nothing(MostFrames);
        const QList<int> map = channelMap();
        std::array<AudioBuffer, MostChannels> played;
        for (uint32_t i = 0; i < channels; ++i) {
            const int channel = format.channelsPerFrame > 1 ? map[int(i)] : 0;
            const float* samples = channel >= 0 ? buffer->channel(channel) : nullptr;
            played[i] = {1, frames * uint32_t(sizeof(float)), const_cast<float*>(samples ? samples : nothing.data())};
        }
        store({channels, played.data()}, frames, buffer->presentationTime());
    } else if (convert(*buffer)) {
        store({channels, converted_->buffers}, frames, buffer->presentationTime());
    }
}

bool HYDeviceAudioSourceGenericSubgraph::adoptSampleRate(double rate) {
    if (rate == inputSampleRate_) return true;
    if (inputSampleRate_ > 0) {
        velaLog(LogAudio, 3, QStringLiteral("Restarting %1 because its sample rate changed.").arg(description()));
        requestReset();
        return false;
    }
    velaLog(LogAudio, 3, QStringLiteral("Reconfiguring samplerate for input: %1").arg(description()));
    if (logAudioError(setInputSampleRate(rate), "ERROR while setting sampling rate to varispeed unit: %1"))
        return false;
    inputSampleRate_ = rate;
    return true;
}

bool HYDeviceAudioSourceGenericSubgraph::prepareConverter(const AudioStreamDescription& format) {
    if (format != lastFormat_) {
        lastFormat_ = format;
        mapChanged_ = true;
        converter_ = AudioConverter::create(
            format, AudioStreamDescription::planarFloat(format.sampleRate,
                                                        int(std::min(format.channelsPerFrame, MostChannels))));
        if (!converter_) // once, not for each buffer
            velaLog(LogAudio, 1,
                    QStringLiteral("Could not create audio converter for %1: %2")
                        .arg(description(), HYAudioUnitCreateStringFromAudioStreamBasicDescription(format)));
    }
    if (converter_ && mapChanged_.exchange(false)) {
        const QList<int> map = channelMap();
        // A single channel is played whatever the map says of more.
        converter_->setChannelMap(format.channelsPerFrame > 1 ? std::vector<int>(map.begin(), map.end())
                                                              : std::vector<int>());
        velaLog(LogAudio, 3, QStringLiteral("Mapped %1 channels for audio converter.").arg(map.size()));
    }
    return converter_ != nullptr;
}

bool HYDeviceAudioSourceGenericSubgraph::convert(const SampleBuffer& buffer) {
    const auto& format = buffer.format->audio;
    if (!prepareConverter(format)) return false;
    View view(buffer);
    const auto frames = uint32_t(buffer.sampleCount);
    for (auto& one : *converted_) one.byteSize = MostFrames * sizeof(float);
    const AudioBufferList target{std::min(format.channelsPerFrame, MostChannels), converted_->buffers};
    const AudioStatus status = converter_->convert(view.list(), target, frames);
    if (!status) {
        failures_ = 0;
        return true;
    }
    velaLog(LogAudio, 1, QStringLiteral("Could not convert audio for %1: %2").arg(description()).arg(status));
    if (++failures_ > MostFailures) {
        velaLog(LogAudio, 1,
                QStringLiteral("Converting audio data returned an error more than 3 times in a row, restarting %1")
                    .arg(description()));
        requestReset();
    }
    return false;
}

void HYDeviceAudioSourceGenericSubgraph::store(const AudioBufferList& list, uint32_t frames, const MediaTime& due) {
    AudioTimeStamp time;
    time.sampleTime = kind().isStamped ? due.seconds() * inputSampleRate_ : double(framesStored_.load());
    time.hostTime = hostTime();
    time.flags = AudioTimeStamp::SampleTimeValid | AudioTimeStamp::HostTimeValid;
    if (playout().buffer.write(list, frames, time))
        framesStored_ += frames;
    else
        velaLog(LogAudio, 1, QStringLiteral("ERROR %1 while storing data into ring buffer").arg(int(AudioNoMemory)));
}

// Prefetching

uint32_t HYDeviceAudioSourceGenericSubgraph::availablePrefetchAudioSampleSize() const {
    return playout().buffer.freeFrames(MostChannels);
}

uint32_t HYDeviceAudioSourceGenericSubgraph::prefetchedAudioSamples() const {
    return playout().buffer.storedFrames();
}

MediaTime HYDeviceAudioSourceGenericSubgraph::currentPlaybackTimeWithSampleReferenceCount(int64_t count) const {
    const int64_t played = playout().framesPlayed();
    // What the provider delivered before this subgraph came was played by another.
    if (inputSampleRate_ == 0 || played <= 0)
        return count > framesStored_ ? MediaTime::positiveInfinity() : MediaTime::zero();
    if (played == playout().framesPlayedAtRenderStart()) return MediaTime::positiveInfinity();
    return MediaTime::fromSeconds(double(played + count - framesStored_) / inputSampleRate_);
}

} // namespace vela
