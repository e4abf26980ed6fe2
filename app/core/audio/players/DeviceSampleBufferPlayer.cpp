#include "app/core/audio/players/DeviceSampleBufferPlayer.h"

#include "app/core/audio/players/SampleBufferTimeline.h"
#include "platform/threads/Log.h"

#include <cmath>

namespace vela {

namespace {

constexpr double SameTime = 5e6; // ns

} // namespace

DeviceSampleBufferPlayer::DeviceSampleBufferPlayer(double allowedAudioDelay)
    : allowedAudioDelay_(allowedAudioDelay), unit_(AudioDeviceUnit::create(AudioDevices::Output)) {}

DeviceSampleBufferPlayer::~DeviceSampleBufferPlayer() {
    unit_->stop();
}

void DeviceSampleBufferPlayer::setup() {
    muting_ = isMuted.observe(this, [this](bool) { applyVolume(); });
    choosing_ = audioOutputDeviceUniqueID.observe(this, [this](const QString&) {
        std::lock_guard lock(mutex_);
        usualDevice_.clear();
        const auto device = wantedDevice();
        if (timeline_ && (!device || connect(*device))) end();
    });
}

void DeviceSampleBufferPlayer::enablePlayout(bool isAllowed) {
    std::lock_guard lock(mutex_);
    isPlayoutAllowed_ = isAllowed;
    end();
}

bool DeviceSampleBufferPlayer::isPlayoutAllowed() const {
    std::lock_guard lock(mutex_);
    return isPlayoutAllowed_;
}

bool DeviceSampleBufferPlayer::isRendering() const {
    std::lock_guard lock(mutex_);
    return timeline_ != nullptr;
}

void DeviceSampleBufferPlayer::enqueue(const SampleBufferRef& buffer) {
    if (buffer->presentationTime() > MediaTime::zero()) enqueueForHostTime(buffer, 0);
}

void DeviceSampleBufferPlayer::enqueueForHostTime(const SampleBufferRef& buffer, uint64_t hostTime) {
    const auto sound = buffer->presentationTime().isNumeric() ? buffer->toPlanarFloat() : nullptr;
    std::lock_guard lock(mutex_);
    if (isPlayoutAllowed_ && sound && sound->sampleCount > 0 && sound->format->audio.sampleRate >= 1)
        play(sound, hostTime);
}

void DeviceSampleBufferPlayer::flushAll() {
    std::lock_guard lock(mutex_);
    if (timeline_) timeline_->clear();
}

// Playing

void DeviceSampleBufferPlayer::play(const SampleBufferRef& sound, uint64_t hostTime) {
    const auto device = wantedDevice();
    if (!device) return end();
    const bool isNew = !timeline_ || !goesOn(*sound, hostTime);
    if (isNew) {
        timeline_ = std::make_shared<SampleBufferTimeline>(*sound, hostTime);
        lateFor_ = 0;
    }
    timeline_->add(sound);
    if (!isNew && playsOn(*device)) return;
    const AudioStatus status = connect(*device);
    if (status && status != failure_) // once, not for each buffer
        velaLog(LogAudio, 1, QStringLiteral("Can't play on \"%1\" (%2)").arg(device->name).arg(status));
    failure_ = status;
    if (status) end();
}

bool DeviceSampleBufferPlayer::goesOn(const SampleBuffer& sound, uint64_t hostTime) {
    if (sound.format->audio != timeline_->format()) return false;
    const MediaTime time = sound.presentationTime();
    if (hostTime) return std::abs(double(int64_t(hostTime) - timeline_->hostTimeOf(time))) < SameTime;
    const double late = (timeline_->currentTime() - time).seconds();
    lateFor_ = late > 0 ? lateFor_ + sound.duration().seconds() : 0;
    return std::abs(late) <= allowedAudioDelay_ && lateFor_ <= allowedAudioDelay_;
}

std::optional<AudioDeviceInfo> DeviceSampleBufferPlayer::wantedDevice() {
    const auto devices = AudioDevices::shared();
    const QString chosen = audioOutputDeviceUniqueID;
    if (chosen.isEmpty() && usualDevice_.isEmpty())
        if (const auto usual = devices->device(devices->defaultDevice(AudioDevices::Output))) usualDevice_ = usual->uid;
    return devices->deviceForUid(chosen.isEmpty() ? usualDevice_ : chosen);
}

bool DeviceSampleBufferPlayer::playsOn(const AudioDeviceInfo& device) const {
    return device_ && device_->id == device.id && device_->sampleRate == device.sampleRate &&
           device_->outputChannels == device.outputChannels;
}

AudioStatus DeviceSampleBufferPlayer::connect(const AudioDeviceInfo& device) {
    AudioStatus status = AudioOk;
    if (!playsOn(device)) status = unit_->setDevice(device.id);
    device_ = status ? std::nullopt : std::optional(device);
    AudioStreamDescription format;
    if (!status) status = unit_->format(AudioScope::Input, 0, format);
    if (!status && format != timeline_->format()) status = unit_->setFormat(AudioScope::Input, 0, timeline_->format());
    if (!status)
        status = unit_->setInputCallback(
            0, [timeline = timeline_, unit = unit_.get()](uint32_t& flags, const AudioTimeStamp& time, uint32_t,
                                                          uint32_t frames, const AudioBufferList& buffers) {
                const AudioStatus status = timeline->render(flags, time, frames, buffers);
                unit->setParameter({AudioDeviceSpeed}, float(timeline->speed()));
                return status;
            });
    if (!status) status = unit_->initialize();
    return status ? status : unit_->start();
}

void DeviceSampleBufferPlayer::end() {
    unit_->stop();
    if (timeline_) endedAt_ = timeline_->currentTime();
    timeline_ = nullptr;
}

// What is heard

float DeviceSampleBufferPlayer::volume() const {
    std::lock_guard lock(mutex_);
    return volume_;
}

void DeviceSampleBufferPlayer::setVolume(float volume) {
    {
        std::lock_guard lock(mutex_);
        volume_ = volume;
    }
    applyVolume();
}

void DeviceSampleBufferPlayer::applyVolume() {
    std::lock_guard lock(mutex_);
    unit_->setParameter({AudioDeviceVolume}, isMuted ? 0 : volume_);
}

double DeviceSampleBufferPlayer::rate() const {
    std::lock_guard lock(mutex_);
    return timeline_ ? 1 : 0;
}

MediaTime DeviceSampleBufferPlayer::currentTime() const {
    std::lock_guard lock(mutex_);
    return timeline_ ? timeline_->currentTime() : endedAt_;
}

} // namespace vela
