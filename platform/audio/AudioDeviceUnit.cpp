#include "platform/audio/AudioDeviceUnit.h"

#include "platform/audio/AudioRenderPlan.h"
#include "platform/audio/AudioUnitClass.h"
#include "platform/audio/units/ResampledInput.h"
#include "platform/threads/Realtime.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace vela {

// What the unit, its kernels and the device's thread share.
struct AudioDeviceUnit::Device {
    using Map = std::vector<int>;

    AudioDevices::Direction direction;
    std::mutex mutex; // guards the next four
    std::shared_ptr<AudioDevices> devices;
    AudioDeviceId id = 0;
    AudioDeviceReadiness isReady;
    Token running;

    Published<Map> channelMap{std::make_unique<Map>()};
    Published<std::vector<float>> channelVolumes{std::make_unique<std::vector<float>>()};
    Published<AudioRenderCallback> inputCallback;
    AudioBufferList recorded; // during a call of the device, for its thread alone

    // The channel that goes to place `index`, or -1.
    static int mapped(const Map& map, uint32_t index, uint32_t channels) {
        int channel = channels == 1 ? 0 : int(index);
        if (!map.empty()) channel = index < map.size() ? map[index] : -1;
        return channel < int(channels) ? channel : -1;
    }
};

namespace {

constexpr uint32_t ClientInput = 0, ClientOutput = 1; // the buses on the client's side

class PlayingKernel : public AudioKernel {
public:
    PlayingKernel(const AudioKernelSetup& setup, std::shared_ptr<AudioDeviceUnit::Device> device)
        : device_(std::move(device)),
          parameters_(setup.parameters),
          client_(setup.inputs[ClientInput]),
          input_(client_, setup.outputs[0].sampleRate, setup.maximumFrames),
          samples_(size_t(client_.channels) * setup.maximumFrames),
          buffers_(client_.channels),
          heard_(setup.outputs[0].channels) {}

    AudioStatus render(const AudioRenderStep& unit, AudioRender& render) override {
        parameters_.refresh();
        const uint32_t bytes = render.frames * uint32_t(sizeof(float));
        for (uint32_t i = 0; i < client_.channels; ++i)
            buffers_[i] = {1, bytes, samples_.data() + size_t(i) * render.frames};
        AudioRender client = render;
        client.buffers = {client_.channels, buffers_.data()};
        const AudioStatus status = input_.pull(unit, ClientInput, parameters_[AudioDeviceSpeed], client);
        render.flags = client.flags;
        if (status) return status;

        const auto map = device_->channelMap.read();
        if (map->empty() && heard_.size() == 1) mixDown(render.frames);
        const auto volumes = device_->channelVolumes.read();
        const float volume = std::clamp(parameters_[AudioDeviceVolume], 0.0f, 1.0f);
        for (uint32_t i = 0; i < render.buffers.count; ++i) {
            const Heard now{AudioDeviceUnit::Device::mapped(*map, i, client_.channels),
                            i < volumes->size() ? volume * (*volumes)[i] : volume};
            const Heard before = hasBegun_ ? std::exchange(heard_[i], now) : heard_[i] = now;
            float* to = render.buffers[i].samples();
            std::memset(to, 0, bytes);
            if (before.channel == now.channel) {
                add(now.channel, before.volume, now.volume, to, render.frames);
            } else {
                add(before.channel, before.volume, 0, to, render.frames);
                add(now.channel, 0, now.volume, to, render.frames);
            }
        }
        hasBegun_ = true;
        return AudioOk;
    }

private:
    // What a channel of the device plays.
    struct Heard {
        int channel; // of the client, or -1
        float volume;
    };

    // Into the first channel. A device that has no other, such as a headset in a call, plays all that there is.
    void mixDown(uint32_t frames) {
        float* const mixed = buffers_[0].samples();
        for (uint32_t f = 0; f < frames; ++f) {
            float sum = 0;
            for (const AudioBuffer& buffer : buffers_) sum += buffer.samples()[f];
            mixed[f] = sum / float(buffers_.size());
        }
    }

    void add(int channel, float volumeBefore, float volume, float* to, uint32_t frames) const {
        if (channel < 0) return;
        const float* from = buffers_[size_t(channel)].samples();
        const float step = (volume - volumeBefore) / float(frames);
        for (uint32_t f = 0; f < frames; ++f) to[f] += (volumeBefore + step * float(f + 1)) * from[f];
    }

    const std::shared_ptr<AudioDeviceUnit::Device> device_;
    AudioParameterCopy parameters_;
    const AudioKernelSetup::Bus client_;
    ResampledInput input_;
    std::vector<float> samples_;
    std::vector<AudioBuffer> buffers_;
    std::vector<Heard> heard_; // at the end of the last render
    bool hasBegun_ = false;
};

class RecordingKernel : public AudioKernel {
public:
    explicit RecordingKernel(std::shared_ptr<AudioDeviceUnit::Device> device) : device_(std::move(device)) {}

    AudioStatus render(const AudioRenderStep&, AudioRender& render) override {
        const AudioBufferList& recorded = device_->recorded;
        if (render.bus != ClientOutput) return AudioInvalidElement;
        if (!recorded.count) return AudioWrongThread;
        if (render.frames * sizeof(float) > recorded[0].byteSize) return AudioTooManyFrames;
        const auto map = device_->channelMap.read();
        for (uint32_t i = 0; i < render.buffers.count; ++i) {
            const int channel = AudioDeviceUnit::Device::mapped(*map, i, recorded.count);
            float* to = render.buffers[i].samples();
            if (channel < 0) {
                std::memset(to, 0, render.buffers[i].byteSize);
                continue;
            }
            std::memcpy(to, recorded[channel].data, render.buffers[i].byteSize);
            cleanSamples(to, render.frames);
        }
        return AudioOk;
    }

private:
    const std::shared_ptr<AudioDeviceUnit::Device> device_;
};

} // namespace

const AudioUnitClass& deviceClass() {
    static const AudioUnitClass device{
        .kind = AudioUnitKind::Device,
        .type = AudioUnitType::Output,
        .inputs = 2,
        .outputs = 2,
        .maximumInputs = 2,
        .maximumOutputs = 2,
        .parameters = {{{{AudioDeviceVolume}, "volume", "", 0, 1, 1}}, {{{AudioDeviceSpeed}, "speed", "", 0.5, 2, 1}}}};
    return device;
}

std::shared_ptr<AudioDeviceUnit> AudioDeviceUnit::create(AudioDevices::Direction direction) {
    return std::shared_ptr<AudioDeviceUnit>(new AudioDeviceUnit(direction));
}

AudioDeviceUnit::AudioDeviceUnit(AudioDevices::Direction direction)
    : AudioUnit(AudioUnitKind::Device, nullptr), device_(std::make_shared<Device>()) {
    device_->direction = direction;
}

AudioDeviceUnit::~AudioDeviceUnit() {
    stop();
}

std::unique_ptr<AudioKernel> AudioDeviceUnit::makeKernel(const AudioKernelSetup& setup) {
    if (device_->direction == AudioDevices::Output) return std::make_unique<PlayingKernel>(setup, device_);
    return std::make_unique<RecordingKernel>(device_);
}

AudioDevices::Direction AudioDeviceUnit::direction() const {
    return device_->direction;
}

AudioStatus AudioDeviceUnit::setDevice(AudioDeviceId id) {
    const auto devices = AudioDevices::shared();
    const auto info = devices->device(id);
    const bool plays = device_->direction == AudioDevices::Output;
    const int channels = !info ? 0 : plays ? info->outputChannels : info->inputChannels;
    if (!channels) return AudioBadDevice;
    const bool wasRunning = isRunning();
    stop();
    const uint32_t bus = plays ? 0 : ClientOutput;
    if (const auto status =
            setFormat(AudioScope::Output, bus, AudioStreamDescription::planarFloat(info->sampleRate, channels)))
        return status;
    {
        std::lock_guard lock(device_->mutex);
        device_->devices = devices;
        device_->id = id;
    }
    return wasRunning ? start() : AudioOk;
}

AudioDeviceId AudioDeviceUnit::device() const {
    std::lock_guard lock(device_->mutex);
    return device_->id;
}

AudioStatus AudioDeviceUnit::setChannelMap(std::vector<int> map) {
    if (isInRealtimeScope()) return AudioWrongThread;
    device_->channelMap.publish(std::make_unique<Device::Map>(std::move(map)));
    return AudioOk;
}

std::vector<int> AudioDeviceUnit::channelMap() const {
    return *device_->channelMap.read();
}

AudioStatus AudioDeviceUnit::setChannelVolumes(std::vector<float> volumes) {
    if (isInRealtimeScope()) return AudioWrongThread;
    device_->channelVolumes.publish(std::make_unique<std::vector<float>>(std::move(volumes)));
    return AudioOk;
}

void AudioDeviceUnit::setReadiness(AudioDeviceReadiness isReady) {
    std::lock_guard lock(device_->mutex);
    device_->isReady = std::move(isReady);
}

AudioStatus AudioDeviceUnit::setDeviceInputCallback(AudioRenderCallback callback) {
    if (isInRealtimeScope()) return AudioWrongThread;
    device_->inputCallback.publish(callback ? std::make_unique<AudioRenderCallback>(std::move(callback)) : nullptr);
    return AudioOk;
}

AudioStatus AudioDeviceUnit::start() {
    if (!isInitialized()) return AudioNotInitialized;
    std::lock_guard lock(device_->mutex);
    if (device_->running) return AudioOk;
    if (!device_->devices) return AudioBadDevice;
    const auto play = [this](const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& buffers) {
        uint32_t flags = 0;
        render(flags, time, 0, frames, buffers);
    };
    const auto record = [device = device_.get()](const AudioTimeStamp& time, uint32_t frames,
                                                 const AudioBufferList& buffers) {
        RealtimeScope scope;
        uint32_t flags = 0;
        device->recorded = buffers;
        if (const auto callback = device->inputCallback.read()) (*callback)(flags, time, ClientOutput, frames, {});
        device->recorded = {};
    };
    const bool plays = device_->direction == AudioDevices::Output;
    auto token = device_->devices->run(device_->id, device_->direction,
                                       plays ? AudioDeviceProc(play) : AudioDeviceProc(record), device_->isReady);
    if (!token) return AudioStatus(token.error().code());
    device_->running = std::move(*token);
    return AudioOk;
}

AudioStatus AudioDeviceUnit::stop() {
    Token running;
    {
        std::lock_guard lock(device_->mutex);
        running = std::move(device_->running);
    }
    return AudioOk; // once no call is in progress any more
}

bool AudioDeviceUnit::isRunning() const {
    std::lock_guard lock(device_->mutex);
    return bool(device_->running);
}

} // namespace vela
