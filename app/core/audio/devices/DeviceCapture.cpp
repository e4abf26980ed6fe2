#include "app/core/audio/devices/DeviceCapture.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"

#include <algorithm>
#include <cstring>

namespace vela {

namespace {

size_t bufferBytes(const HYAudioGraph& engine, const AudioDeviceInfo& device) {
    const uint32_t frames = std::max(device.maximumBufferFrames, engine.bufferFrameSize());
    return size_t(device.inputChannels) * sizeof(float) * size_t(frames * 15 * 1.15);
}

// Headsets have far fewer frames a second than other microphones, and are not to be later for it.
uint32_t safetyOffset(const AudioDeviceInfo& device) {
    return device.id ? DeviceCapture::framesAt(device.sampleRate, InputPlayout::LiveSafetyOffset)
                     : InputPlayout::LiveSafetyOffset;
}

} // namespace

uint32_t DeviceCapture::framesAt(double rate, uint32_t usualFrames) {
    constexpr double usualRate = 48000;
    return uint32_t(usualFrames * std::min(rate / usualRate, 1.0));
}

std::shared_ptr<DeviceCapture> DeviceCapture::of(const HYAudioGraph& engine, const AudioDeviceInfo& device) {
    static std::mutex mutex;
    static std::vector<std::weak_ptr<DeviceCapture>> all;
    std::lock_guard lock(mutex);
    std::erase_if(all, [](const auto& capture) { return capture.expired(); });
    for (const auto& weak : all)
        if (const auto capture = weak.lock(); capture && capture->feeds(engine, device)) return capture;
    const auto capture = std::make_shared<DeviceCapture>(engine, device);
    if (logAudioError(capture->open(engine.sampleRate()), "Error occurred creating AUHAL input unit. Error code: %1"))
        return nullptr;
    all.push_back(capture);
    return capture;
}

DeviceCapture::DeviceCapture(const HYAudioGraph& engine, const AudioDeviceInfo& device)
    : graph_(engine.audioGraph()),
      device_(device),
      reporter_(make<HYAudioErrorReporter>()),
      writer_(reporter_->registerWriterWithDescription(QStringLiteral("CA-HALDeviceInputProc"))),
      playout_(bufferBytes(engine, device), safetyOffset(device), false, engine.audioGraphErrorReporter(),
               device.id ? QStringLiteral("CA-VarispeedRenderProc") : QStringLiteral("GEN-VarispeedRenderProc"),
               uint32_t(device.inputChannels)),
      channels_(device.id ? uint32_t(device.inputChannels) : 1),
      played_(makeAudioBufferList(uint32_t(device.inputChannels), engine.bufferFrameSize())),
      varispeed_(AudioUnit::create(AudioUnitKind::Varispeed)) {}

bool DeviceCapture::feeds(const HYAudioGraph& engine, const AudioDeviceInfo& device) const {
    return !hasFailed_ && graph_.lock() == engine.audioGraph() && device_.id == device.id &&
           device_.uid == device.uid && device_.sampleRate == device.sampleRate &&
           device_.inputChannels == device.inputChannels;
}

AudioStatus DeviceCapture::open(double engineRate) {
    const auto recorded = AudioStreamDescription::planarFloat(device_.sampleRate, device_.inputChannels);
    const auto played = AudioStreamDescription::planarFloat(engineRate, device_.inputChannels);
    playout_.setSampleRate(device_.sampleRate);
    AudioStatus status = varispeed_->setFormat(AudioScope::Output, 0, played);
    if (!status) status = varispeed_->setFormat(AudioScope::Input, 0, recorded);
    if (!status)
        status = varispeed_->setInputCallback(0, [this](uint32_t& flags, const AudioTimeStamp& time, uint32_t,
                                                        uint32_t frames, const AudioBufferList& buffers) {
            return playout_.render(*varispeed_, flags, time, frames, buffers);
        });
    if (!status) status = varispeed_->initialize();
    return status || !device_.id ? status : record();
}

AudioStatus DeviceCapture::record() {
    recorded_ = makeAudioBufferList(uint32_t(device_.inputChannels), device_.maximumBufferFrames);
    unit_ = AudioDeviceUnit::create(AudioDevices::Input);
    AudioStatus status = unit_->setDevice(device_.id);
    if (!status)
        status = unit_->setFormat(AudioScope::Output, 1,
                                  AudioStreamDescription::planarFloat(device_.sampleRate, device_.inputChannels));
    if (!status)
        status = unit_->setDeviceInputCallback([this](uint32_t&, const AudioTimeStamp& time, uint32_t, uint32_t frames,
                                                      const AudioBufferList&) { return store(time, frames); });
    if (!status) status = unit_->initialize();
    if (!status) logAudioError(unit_->start(), "Error occurred starting the AUHAL input unit. Error code: %1");
    return status;
}

AudioStatus DeviceCapture::store(const AudioTimeStamp& time, uint32_t frames) {
    if (hasFailed_) return AudioOk;
    for (auto& buffer : *recorded_) buffer.byteSize = frames * uint32_t(sizeof(float));
    uint32_t flags = 0;
    if (const AudioStatus status = unit_->render(flags, time, 1, frames, *recorded_)) {
        reporter_->report(writer_, AudioOperation::Render, status);
        hasFailed_ = true;
        return status;
    }
    if (!playout_.buffer.write(*recorded_, frames, time)) {
        reporter_->report(writer_, AudioOperation::StoreFrames, AudioNoMemory, frames);
        playout_.buffer.requestClear(); // the reader's side is the mixer's
    }
    return AudioOk;
}

void DeviceCapture::push(const SampleBufferRef& buffer) {
    if (buffer == std::exchange(pushed_, buffer)) return;
    channels_ = std::max(channels_.load(), buffer->format->audio.channelsPerFrame);
    playout_.store(*buffer, 0);
}

AudioStatus DeviceCapture::render(const QList<int>& channels, uint32_t& flags, const AudioTimeStamp& time,
                                  uint32_t frames, const AudioBufferList& buffers) {
    if (time.sampleTime != playedTime_) {
        playedTime_ = time.sampleTime;
        playedChannels_ = channels_;
        playedStatus_ = varispeed_->render(playedFlags_, time, 0, frames, {playedChannels_, played_->buffers});
    }
    if (playedStatus_) return playedStatus_;
    flags |= playedFlags_ & AudioOutputIsSilence;
    for (uint32_t i = 0; i < buffers.count; ++i) {
        const int channel = std::min(channels.value(i, -1), int(playedChannels_) - 1);
        if (channel >= 0)
            std::memcpy(buffers[i].data, (*played_)[uint32_t(channel)].data, frames * sizeof(float));
        else
            std::memset(buffers[i].data, 0, frames * sizeof(float));
    }
    return AudioOk;
}

} // namespace vela
