#include "app/core/audio/devices/HYAudioOutputDevice.h"

#include "app/core/audio/devices/DeviceCapture.h"
#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/units/HYAudioUnit.h"
#include "platform/object/NotificationCenter.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vela {

namespace {

constexpr size_t MostMixes = 128;

// Each mix is heard on the channels that it plays on now.
AudioStatus setCrosspointVolumes(AudioUnit& matrix, const OutputRouting& routing) {
    const AudioParameterGroup together(matrix);
    const auto inputs = uint32_t(routing.inputChannelMap().size()),
               outputs = uint32_t(routing.outputChannelMap().size());
    AudioStatus status = AudioOk;
    for (uint32_t to = 0; to < outputs; ++to)
        for (uint32_t from = 0; from < inputs && !status; ++from)
            status = HYAudioUnitSetCrosspointVolume(matrix, from, to, routing.crosspointVolume(int(from), int(to)));
    return status;
}

// The matrix has an output for each channel of the device; -1 where nothing plays.
std::vector<int> matrixOutputs(const OutputRouting& routing) {
    std::vector<int> map;
    for (int slot : routing.outputChannelMap()) map.push_back(slot < 0 ? -1 : int(map.size()));
    return map;
}

bool sharesChannel(const QList<int>& one, const QList<int>& other) {
    return std::any_of(one.begin(), one.end(), [&](int channel) { return other.contains(channel); });
}

} // namespace

Ref<HYAudioOutputDevice> HYAudioOutputDevice::deviceWithUID(const QString& deviceUID) {
    const auto info = AudioDevices::shared()->deviceForUid(deviceUID);
    return info && info->outputChannels ? make<HYAudioOutputDevice>(*info) : nullptr;
}

HYAudioOutputDevice::HYAudioOutputDevice(const AudioDeviceInfo& info)
    : devices_(AudioDevices::shared()),
      deviceID_(info.id),
      deviceUID_(info.uid),
      queue_(QStringLiteral("HYAudioOutputDevice")),
      name_(info.name),
      routing_(info.outputChannels) {}

HYAudioOutputDevice::~HYAudioOutputDevice() {
    disconnect();
}

void HYAudioOutputDevice::setup() {
    observations_.push_back(observeDevice(AudioDevices::HasChanged, &HYAudioOutputDevice::deviceChanged));
    for (auto property : {AudioDevices::IsAlive, AudioDevices::SampleRate})
        observations_.push_back(observeDevice(property, &HYAudioOutputDevice::devicePlaysAnew));
    for (auto property : {AudioDevices::IsAlive, AudioDevices::Obstacle})
        observations_.push_back(observeDevice(property, &HYAudioOutputDevice::noteObstacle));
    noteObstacle();
}

template <typename Edit> auto HYAudioOutputDevice::change(Edit&& edit) {
    std::unique_lock lock(connectionLock_);
    const auto result = edit();
    const bool isPlaying = chain_.output != nullptr;
    lock.unlock();
    if (isPlaying_() != isPlaying) isPlaying_ = isPlaying;
    return result;
}

void HYAudioOutputDevice::cleanup() {
    change([this] {
        observations_.clear();
        disconnectAndClearResources();
        return AudioOk;
    });
}

// What the device is

QString HYAudioOutputDevice::name() const {
    const auto info = devices_->device(deviceID_);
    return info ? info->name : name_;
}

int HYAudioOutputDevice::channelCount() const {
    const auto info = devices_->device(deviceID_);
    return info ? info->outputChannels : 0;
}

HYAudioOutputDevice::ChannelMap HYAudioOutputDevice::preferredChannelMap() const {
    const auto info = devices_->device(deviceID_);
    if (!info || info->outputChannels < 2) return {};
    return {info->preferredStereoPair[0] - 1, info->preferredStereoPair[1] - 1};
}

void HYAudioOutputDevice::setVolume(float volume) {
    volume_ = std::clamp(volume, 0.0f, 1.0f);
    std::lock_guard lock(connectionLock_);
    if (chain_.output)
        logAudioError(chain_.output->setParameter({AudioDeviceVolume}, volume_),
                      "ERROR setting output device volume: %1");
}

void HYAudioOutputDevice::setChannelVolume(const QList<int>& channels, float volume) {
    std::lock_guard lock(connectionLock_);
    channelVolumes_.resize(std::max(channelVolumes_.size(), size_t(routing_.outputChannelMap().size())), 1);
    for (int channel : channels)
        if (channel >= 0 && size_t(channel) < channelVolumes_.size())
            channelVolumes_[size_t(channel)] = std::clamp(volume, 0.0f, 1.0f);
    if (chain_.output) chain_.output->setChannelVolumes(channelVolumes_);
}

bool HYAudioOutputDevice::toggleMute() {
    setVolume(volume_ <= 0 ? 1 : 0);
    return volume_ <= 0;
}

// Channels

QList<uint32_t> HYAudioOutputDevice::inputMixes() const {
    std::lock_guard lock(connectionLock_);
    return routing_.mixes();
}

QList<int> HYAudioOutputDevice::outputChannelMap() const {
    std::lock_guard lock(connectionLock_);
    return routing_.outputChannelMap();
}

QList<int> HYAudioOutputDevice::connectedOutputChannels() const {
    const QList<int> map = outputChannelMap();
    QList<int> channels;
    for (int i = 0; i < map.size(); ++i)
        if (map[i] != -1) channels.append(i);
    return channels;
}

Result<HYAudioOutputDevice::ChannelMap> HYAudioOutputDevice::channelMapForMix(uint32_t mix) const {
    std::lock_guard lock(connectionLock_);
    return routing_.channelMapForMix(mix);
}

bool HYAudioOutputDevice::validateChannelMap(const ChannelMap& map) const {
    std::lock_guard lock(connectionLock_);
    const auto free = routing_.validateChannelMap(map);
    return free && !free->contains(-1);
}

Result<void> HYAudioOutputDevice::setChannelMap(const ChannelMap& map, const ChannelMap& oldMap, uint32_t mix) {
    std::lock_guard lock(connectionLock_);
    OutputRouting routing = routing_;
    if (auto result = routing.setChannelMapForMix(map, mix, oldMap); !result) return result;
    setOutputChannelMap(routing);
    return {};
}

void HYAudioOutputDevice::setOutputChannelMap(const OutputRouting& routing) {
    routing_ = routing;
    if (!chain_.output) return;
    setCrosspointVolumes(*chain_.matrix, routing);
    logAudioError(chain_.output->setChannelMap(matrixOutputs(routing)), "ERROR setting output channel map: %1");
    Queue::main().async([self = refOf(this)] {
        NotificationCenter::shared().post(HYAudioOutputDeviceChannelMapChangedNotification, self.get());
    });
}

// Mixes

AudioStatus HYAudioOutputDevice::connectMix(uint32_t mix, const ChannelMap& map, const AudioStreamDescription& format,
                                            const MixPlayout::Ring& ring,
                                            const std::shared_ptr<const MixClock>& clock) {
    const bool isUsable = ring && clock && clock->bufferFrameSize && format.sampleRate > 0 &&
                          map.size() == int(format.channelsPerFrame) && ring->numberChannels == map.size();
    if (!isUsable) return AudioBadArgument;
    if (!devices_->isAlive(deviceID_)) return AudioNoConnection;
    return change([&]() -> AudioStatus {
        OutputRouting routing = routing_;
        Rings rings = rings_;
        // A mix that has ended may still be here, while another got its number.
        if (const auto known = rings.find(mix); known != rings.end() && known->second != ring && routing.removeMix(mix))
            rings.erase(known);
        if (const auto current = routing.channelMapForMix(mix)) {
            if (current->isEmpty() || sharesChannel(*current, map) || !routing.setChannelMapForMix(map, mix))
                return AudioBadArgument;
            setOutputChannelMap(routing);
            return AudioOk;
        }
        const int first = routing.nextAvailableInputChannel();
        QList<int> slots;
        for (int i = 0; i < map.size(); ++i) slots.append(first + i);
        const bool fits = first >= 0 && rings.size() < MostMixes && routing.addMix(mix, slots) &&
                          routing.setChannelMapForMix(map, mix);
        if (!fits) return AudioBadArgument;
        rings[mix] = ring;
        if (clock_ != clock) disconnect();
        clock_ = clock;
        return play(routing, rings, format.sampleRate);
    });
}

AudioStatus HYAudioOutputDevice::disconnectMix(uint32_t mix, const ChannelMap& map) {
    return change([&]() -> AudioStatus {
        const auto current = routing_.channelMapForMix(mix);
        if (!current) return AudioBadArgument;
        OutputRouting routing = routing_;
        // Another output may play it on other channels.
        const bool playsOn = std::ranges::any_of(*current, [&](int channel) { return !map.contains(channel); });
        if (!map.isEmpty() && playsOn) {
            QList<int> outputs = routing.outputChannelMap();
            for (int channel : map)
                if (current->contains(channel)) outputs[channel] = -1;
            routing.setOutputChannelMap(outputs);
            setOutputChannelMap(routing);
            return AudioOk;
        }
        if (rings_.size() == 1) {
            fadeOut();
            disconnectAndClearResources();
            return AudioOk;
        }
        Rings rings = rings_;
        rings.erase(mix);
        if (!routing.removeMix(mix)) return AudioBadArgument;
        if (play(routing, rings, sampleRate_)) { // the device is away, and comes back without the mix
            routing_ = routing;
            rings_ = rings;
        }
        return AudioOk;
    });
}

AudioStatus HYAudioOutputDevice::reconnect() {
    return change([this] { return rings_.empty() ? AudioOk : rebuild(routing_, rings_, sampleRate_); });
}

AudioStatus HYAudioOutputDevice::reconnectWithStreamDescription(const AudioStreamDescription& format) {
    return change([&] { return rings_.empty() ? AudioOk : rebuild(routing_, rings_, format.sampleRate); });
}

// The chain

std::vector<MixPlayout::Ring> HYAudioOutputDevice::inOrder(const OutputRouting& routing, const Rings& rings) {
    std::vector<MixPlayout::Ring> mixes;
    const QList<int>& places = routing.inputChannelMap();
    for (int i = 0; i < places.size(); i += mixes.back() ? mixes.back()->numberChannels : 1)
        mixes.push_back(places[i] < 0 ? nullptr : rings.at(uint32_t(places[i])));
    return mixes;
}

AudioStatus HYAudioOutputDevice::play(const OutputRouting& routing, const Rings& rings, double sampleRate) {
    if (!chain_.output || sampleRate != sampleRate_) return rebuild(routing, rings, sampleRate);
    // A mix that goes is read on until another takes its place, so that it can fade.
    if (rings.size() >= rings_.size()) chain_.playout->setMixes(inOrder(routing, rings));
    rings_ = rings;
    setOutputChannelMap(routing);
    return AudioOk;
}

AudioStatus HYAudioOutputDevice::rebuild(const OutputRouting& routing, const Rings& rings, double sampleRate) {
    disconnect();
    const auto info = devices_->device(deviceID_);
    if (!info) return AudioBadDevice;
    const uint32_t frames = DeviceCapture::framesAt(info->sampleRate, clock_->bufferFrameSize);
    logAudioError(devices_->setBufferFrames(deviceID_, frames), "ERROR setting audio device buffer frame size: %1");

    Chain chain;
    const auto channels = uint32_t(routing.inputChannelMap().size());
    const AudioDeviceInfo device = devices_->device(deviceID_).value_or(*info);
    const auto deviceFrames = uint32_t(std::ceil(device.bufferFrames * sampleRate / device.sampleRate));
    chain.output = AudioDeviceUnit::create(AudioDevices::Output);
    chain.playout =
        std::make_shared<MixPlayout>(inOrder(routing, rings), clock_, sampleRate, deviceFrames, channels, info->name);
    AudioStatus status = createMatrixMixer(chain, routing, channels, sampleRate);
    if (!status) status = startAudioUnit(chain, routing, channels, sampleRate);
    if (status) return status;
    chain_ = std::move(chain);
    rings_ = rings;
    sampleRate_ = sampleRate;
    setOutputChannelMap(routing);
    return AudioOk;
}

AudioStatus HYAudioOutputDevice::createMatrixMixer(Chain& chain, const OutputRouting& routing, uint32_t channels,
                                                   double sampleRate) {
    auto& matrix = *(chain.matrix = AudioUnit::create(AudioUnitKind::MatrixMixer));
    AudioStatus status = HYAudioUnitSetBusses(matrix, AudioScope::Input, 1, channels, sampleRate);
    if (logAudioError(status, "ERROR setting input busses on matrix mixer: (%1)")) return status;
    status = HYAudioUnitSetBusses(matrix, AudioScope::Output, 1, channels, sampleRate);
    if (logAudioError(status, "ERROR setting output busses on matrix mixer: (%1)")) return status;
    status = matrix.setInputCallback(
        0, [playout = chain.playout, output = chain.output.get()](uint32_t& flags, const AudioTimeStamp& time, uint32_t,
                                                                  uint32_t frames, const AudioBufferList& buffers) {
            const AudioStatus status = playout->render(flags, time, frames, buffers);
            output->setParameter({AudioDeviceSpeed}, float(playout->speed()));
            return status;
        });
    if (logAudioError(status, "ERROR setting input callback for matrix mixer: (%1)")) return status;
    status = matrix.initialize();
    if (logAudioError(status, "ERROR initializing matrix mixer: (%1)")) return status;

    matrix.setParameter({AudioMixerVolume, AudioScope::Global, AudioMatrixMaster}, 1);
    for (uint32_t to = 0; to < channels; ++to) {
        matrix.setParameter({AudioMixerVolume, AudioScope::Input, to}, 1);
        matrix.setParameter({AudioMixerVolume, AudioScope::Output, to}, 1);
    }
    return setCrosspointVolumes(matrix, routing);
}

AudioStatus HYAudioOutputDevice::startAudioUnit(Chain& chain, const OutputRouting& routing, uint32_t channels,
                                                double sampleRate) {
    auto& output = *chain.output;
    AudioStatus status = output.setDevice(deviceID_);
    if (logAudioError(status, "ERROR setting output device: (%1)")) return status;
    status = output.setFormat(AudioScope::Input, 0, AudioStreamDescription::planarFloat(sampleRate, int(channels)));
    if (logAudioError(status, "ERROR setting input ASBD on output unit: (%1)")) return status;
    output.setChannelMap(matrixOutputs(routing));
    output.setChannelVolumes(channelVolumes_);
    output.setReadiness([playout = chain.playout] { return playout->isReady(); });
    status = output.setParameter({AudioDeviceVolume}, volume_);
    // The frames that another speed takes beyond come with the first buffer. Later they may not be there.
    if (!status) status = output.setParameter({AudioDeviceSpeed}, 0.9999f);
    if (logAudioError(status, "ERROR setting volume of output unit: (%1)")) return status;
    status = output.connectInput(0, chain.matrix);
    if (!status) status = output.initialize();
    if (logAudioError(status, "ERROR creating output unit. Error code: %1")) return status;
    status = output.start();
    return logAudioError(status, "ERROR starting output unit: %1");
}

// The sound server first plays what it has in store.
void HYAudioOutputDevice::fadeOut() {
    constexpr Seconds longest(0.5);
    if (!chain_.output || !devices_->isAlive(deviceID_)) return;
    chain_.output->setParameter({AudioDeviceVolume}, 0);
    queue_.after(longest, [chain = std::exchange(chain_, {})] {});
}

void HYAudioOutputDevice::disconnect() {
    if (chain_.output) chain_.output->stop();
    chain_ = {};
}

void HYAudioOutputDevice::disconnectAndClearResources() {
    disconnect();
    rings_.clear();
    routing_ = OutputRouting(channelCount());
}

// Changes of the device

Token HYAudioOutputDevice::observeDevice(AudioDevices::Property property, void (HYAudioOutputDevice::*handler)()) {
    return devices_->observe(deviceID_, property, [queue = queue_, weak = weakOf(this), handler] {
        queue.async([weak, handler] {
            if (const auto self = weak.lock()) ((*self).*handler)();
        });
    });
}

void HYAudioOutputDevice::noteObstacle() {
    const auto info = devices_->device(deviceID_);
    const QString found = info ? obstacleOf(*info, AudioDevices::Output) : QString();
    if (obstacle() != found) obstacle = found;
}

void HYAudioOutputDevice::devicePlaysAnew() {
    if (devices_->isAlive(deviceID_) && channelCount() != outputChannelMap().size()) return deviceChanged();
    if (const bool wasPlaying = audioStreamIsConnected(); reconnect() && wasPlaying)
        notifyDelegate(&HYAudioOutputDeviceDelegate::outputDeviceStoppedAbnormally);
}

void HYAudioOutputDevice::deviceChanged() {
    const bool wasPlaying = change([this] {
        const bool wasPlaying = chain_.output != nullptr;
        disconnectAndClearResources();
        return wasPlaying;
    });
    notifyDelegate(wasPlaying ? &HYAudioOutputDeviceDelegate::outputDeviceConfigurationChangedAndStopped
                              : &HYAudioOutputDeviceDelegate::outputDeviceConfigurationChanged);
}

void HYAudioOutputDevice::setDelegate(const Weak<HYAudioOutputDeviceDelegate>& delegate) {
    std::lock_guard lock(connectionLock_);
    delegate_ = delegate;
}

void HYAudioOutputDevice::notifyDelegate(void (HYAudioOutputDeviceDelegate::*call)(const Ref<AudioOutput>&)) {
    Ref<HYAudioOutputDeviceDelegate> delegate;
    {
        std::lock_guard lock(connectionLock_);
        delegate = delegate_.lock();
    }
    if (delegate) ((*delegate).*call)(refOf<AudioOutput>(this));
}

void HYAudioOutputDevice::logInformation() const {
    AudioOutput::logInformation();
    std::lock_guard lock(connectionLock_);
    if (!chain_.output) return;
    AudioStreamDescription format;
    chain_.output->format(AudioScope::Input, 0, format);
    logMessage(HYAudioUnitCreateStringFromAudioStreamBasicDescription(format));
    QString map;
    for (int slot : routing_.outputChannelMap()) map += slot < 0 ? QStringLiteral(" -") : ' ' + QString::number(slot);
    logMessage(QStringLiteral("Output Channel Map:") + map);
}

} // namespace vela
