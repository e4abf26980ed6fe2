#include "app/core/audio/devices/HYDeviceAudioSourceCoreAudioDeviceSubgraph.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"

namespace vela {

namespace {

constexpr uint32_t Channels = 2;

HYAudioInputSubgraph::Kind kindFor(const HYAudioGraph& graph, const AudioDeviceInfo& info) {
    const uint32_t frames = std::max(info.maximumBufferFrames, graph.bufferFrameSize());
    return {.writerDescription = "CA-VarispeedRenderProc",
            .bufferBytes = Channels * sizeof(float) * size_t(frames * 15 * 1.15)};
}

} // namespace

Ref<HYDeviceAudioSourceCoreAudioDeviceSubgraph>
HYDeviceAudioSourceCoreAudioDeviceSubgraph::create(HYAudioGraph& graph, const Ref<AudioInputDevice>& device) {
    const auto info = AudioDevices::shared()->deviceForUid(device->audioDeviceUid());
    if (!info || !info->inputChannels) return nullptr;
    AudioDevices::shared()->setBufferFrames(info->id, graph.bufferFrameSize());
    const auto subgraph = make<HYDeviceAudioSourceCoreAudioDeviceSubgraph>(graph, device, *info);
    if (logAudioError(subgraph->open(*info), "Error occurred creating AUHAL input unit. Error code: %1")) {
        subgraph->removeFromMasterGraph();
        return nullptr;
    }
    subgraph->start();
    return subgraph;
}

HYDeviceAudioSourceCoreAudioDeviceSubgraph::HYDeviceAudioSourceCoreAudioDeviceSubgraph(
    HYAudioGraph& graph, const Ref<AudioInputDevice>& device, const AudioDeviceInfo& info)
    : HYAudioInputSubgraph(graph, kindFor(graph, info)),
      devices_(AudioDevices::shared()),
      device_(device),
      deviceIdentifier_(device->deviceIdentifier()),
      reporter_(make<HYAudioErrorReporter>()),
      writer_(reporter_->registerWriterWithDescription(QStringLiteral("CA-HALDeviceInputProc"))),
      unit_(AudioDeviceUnit::create(AudioDevices::Input)),
      recorded_(makeAudioBufferList(Channels, info.maximumBufferFrames)),
      map_{0, 1} {}

HYDeviceAudioSourceCoreAudioDeviceSubgraph::~HYDeviceAudioSourceCoreAudioDeviceSubgraph() {
    unit_->stop();
}

AudioStatus HYDeviceAudioSourceCoreAudioDeviceSubgraph::open(const AudioDeviceInfo& info) {
    logAudioError(setInputSampleRate(info.sampleRate),
                  "ERROR while setting sample rate to varispeed unit input scope: %1", 2);
    AudioStatus status = unit_->setDevice(info.id);
    if (!status)
        status =
            unit_->setFormat(AudioScope::Output, 1, AudioStreamDescription::planarFloat(info.sampleRate, Channels));
    if (!status)
        status =
            unit_->setDeviceInputCallback([this](uint32_t&, const AudioTimeStamp& time, uint32_t, uint32_t frames,
                                                 const AudioBufferList&) { return deviceInputProc(time, frames); });
    return status ? status : unit_->initialize();
}

void HYDeviceAudioSourceCoreAudioDeviceSubgraph::start() {
    for (auto property : {AudioDevices::SampleRate, AudioDevices::HasChanged})
        observations_.push_back(devices_->observe(unit_->device(), property, [weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->requestReset();
        }));
    if (const auto device = device_.lock()) device->addAudioDelegate(refOf(this)); // it is in use
    logAudioError(unit_->start(), "Error occurred starting the AUHAL input unit. Error code: %1");
}

AudioStatus HYDeviceAudioSourceCoreAudioDeviceSubgraph::removeFromMasterGraph() {
    observations_.clear();
    unit_->stop();
    if (const auto device = device_.lock()) device->removeAudioDelegate(this);
    return HYAudioInputSubgraph::removeFromMasterGraph();
}

AudioStatus HYDeviceAudioSourceCoreAudioDeviceSubgraph::mapChannels(const QList<int>& map) {
    if (map.size() < int(Channels)) {
        velaLog(LogAudio, 1, QStringLiteral("ERROR while mapping %1 channels.").arg(map.size()));
        return AudioOk;
    }
    const AudioStatus status = unit_->setChannelMap({map.begin(), map.end()});
    if (logAudioError(status, "ERROR while mapping channels: %1")) return status;
    velaLog(LogAudio, 3, QStringLiteral("Mapped %1 input channels.").arg(map.size()));
    std::lock_guard lock(mapMutex_);
    map_ = map;
    return AudioOk;
}

QList<int> HYDeviceAudioSourceCoreAudioDeviceSubgraph::channelMap() const {
    std::lock_guard lock(mapMutex_);
    return map_;
}

AudioStatus HYDeviceAudioSourceCoreAudioDeviceSubgraph::deviceInputProc(const AudioTimeStamp& time, uint32_t frames) {
    if (resetRequested()) return AudioOk;
    for (auto& buffer : *recorded_) buffer.byteSize = frames * uint32_t(sizeof(float));
    uint32_t flags = 0;
    if (const AudioStatus status = unit_->render(flags, time, 1, frames, *recorded_)) {
        reporter_->report(writer_, AudioOperation::Render, status);
        requestReset();
        return status;
    }
    AudioTimeStamp stored = time;
    stored.sampleTime = double(actualFramesCounter_);
    actualFramesCounter_ += frames;
    if (!playout().buffer.write(*recorded_, frames, stored)) {
        reporter_->report(writer_, AudioOperation::StoreFrames, AudioNoMemory, frames);
        playout().buffer.requestClear(); // the reader's side is the mixer's
    }
    return AudioOk;
}

} // namespace vela
