#include "platform/audio/AudioDevices.h"

#include "platform/audio/PulseAudioDevices.h"

#include <algorithm>
#include <array>
#include <mutex>

namespace vela {

struct AudioDevices::State {
    struct Observer {
        AudioDeviceId id;
        Property property;
        std::function<void()> handler;
        std::atomic<bool> isOver{false};
    };

    std::mutex mutex; // guards all of this
    std::vector<AudioDeviceInfo> devices;
    AudioDeviceId defaults[2] = {0, 0};
    std::vector<QString> uids; // device n is at n - 1, also when it is gone
    std::vector<std::shared_ptr<Observer>> observers;

    AudioDeviceId idOf(const QString& uid) {
        if (uid.isEmpty()) return 0;
        const auto found = std::find(uids.begin(), uids.end(), uid);
        const auto id = AudioDeviceId(found - uids.begin()) + 1;
        if (found == uids.end()) uids.push_back(uid);
        return id;
    }
};

namespace {

std::mutex sharedMutex;
std::shared_ptr<AudioDevices> sharedDevices;

const AudioDeviceInfo* find(const std::vector<AudioDeviceInfo>& devices, AudioDeviceId id) {
    const auto found =
        std::find_if(devices.begin(), devices.end(), [&](const auto& device) { return device.id == id; });
    return found == devices.end() ? nullptr : &*found;
}

} // namespace

std::shared_ptr<AudioDevices> AudioDevices::shared() {
    std::lock_guard lock(sharedMutex);
    if (!sharedDevices) sharedDevices = std::make_shared<PulseAudioDevices>();
    return sharedDevices;
}

void AudioDevices::setShared(std::shared_ptr<AudioDevices> devices) {
    std::lock_guard lock(sharedMutex);
    sharedDevices.swap(devices);
}

AudioDevices::AudioDevices() : state_(std::make_unique<State>()) {}
AudioDevices::~AudioDevices() = default;

std::vector<AudioDeviceInfo> AudioDevices::devices() const {
    std::lock_guard lock(state_->mutex);
    return state_->devices;
}

std::optional<AudioDeviceInfo> AudioDevices::device(AudioDeviceId id) const {
    std::lock_guard lock(state_->mutex);
    const auto* found = find(state_->devices, id);
    return found ? std::optional(*found) : std::nullopt;
}

std::optional<AudioDeviceInfo> AudioDevices::deviceForUid(const QString& uid) const {
    for (auto& device : devices())
        if (device.uid == lastingUid(uid)) return device;
    return std::nullopt;
}

AudioDeviceId AudioDevices::defaultDevice(Direction direction) const {
    std::lock_guard lock(state_->mutex);
    return state_->defaults[direction];
}

AudioStatus AudioDevices::setBufferFrames(AudioDeviceId id, uint32_t frames) {
    if (!isAlive(id)) return AudioBadDevice;
    change([&](State& state) {
        for (auto& device : state.devices)
            if (device.id == id)
                device.bufferFrames = std::clamp(frames, device.minimumBufferFrames, device.maximumBufferFrames);
    });
    return AudioOk;
}

void AudioDevices::setDevices(std::vector<AudioDeviceInfo> devices, const QString& defaultOutput,
                              const QString& defaultInput) {
    change([&](State& state) {
        for (auto& device : devices) {
            device.uid = lastingUid(device.uid);
            device.id = state.idOf(device.uid);
            const auto* known = find(state.devices, device.id);
            if (!known) continue;
            device.bufferFrames = known->bufferFrames;
            device.isStuck = known->isStuck;
        }
        state.devices = std::move(devices);
        state.defaults[Output] = state.idOf(lastingUid(defaultOutput));
        state.defaults[Input] = state.idOf(lastingUid(defaultInput));
    });
}

void AudioDevices::setStuck(AudioDeviceId id, Direction direction, bool isStuck) {
    const auto info = device(id);
    if (!info || info->isStuck[direction] == isStuck) return;
    change([&](State& state) {
        for (auto& device : state.devices)
            if (device.id == id) device.isStuck[direction] = isStuck;
    });
}

void AudioDevices::change(const std::function<void(State&)>& edit) {
    std::vector<std::shared_ptr<State::Observer>> concerned;
    {
        std::lock_guard lock(state_->mutex);
        const auto devices = state_->devices;
        const std::array defaults = {state_->defaults[Output], state_->defaults[Input]};
        edit(*state_);
        std::erase_if(state_->observers, [](const auto& observer) { return observer->isOver.load(); });
        for (const auto& observer : state_->observers) {
            const auto *before = find(devices, observer->id), *now = find(state_->devices, observer->id);
            const bool isThere = before && now;
            const bool isConcerned[] = {
                !std::equal(devices.begin(), devices.end(), state_->devices.begin(), state_->devices.end(),
                            [](const auto& a, const auto& b) { return a.id == b.id && a.name == b.name; }),
                defaults[Output] != state_->defaults[Output],
                defaults[Input] != state_->defaults[Input],
                !before != !now,
                isThere &&
                    (before->inputChannels != now->inputChannels || before->outputChannels != now->outputChannels),
                isThere && before->sampleRate != now->sampleRate,
                isThere && before->bufferFrames != now->bufferFrames,
                isThere && (before->isSilenced != now->isSilenced || before->isEmptySocket != now->isEmptySocket ||
                            before->isStuck != now->isStuck),
            };
            if (isConcerned[observer->property]) concerned.push_back(observer);
        }
    }
    for (const auto& observer : concerned)
        if (!observer->isOver) observer->handler();
}

Result<Token> AudioDevices::run(AudioDeviceId id, Direction direction, AudioDeviceProc proc,
                                AudioDeviceReadiness isReady) {
    const auto info = device(id);
    if (!info || !(direction == Output ? info->outputChannels : info->inputChannels))
        return Error::describing("AudioDevices", AudioBadDevice, "There is no such sound device.");
    return begin(id, direction, std::move(proc), std::move(isReady));
}

Token AudioDevices::observe(AudioDeviceId id, Property property, std::function<void()> handler) {
    auto observer = std::make_shared<State::Observer>();
    observer->id = id;
    observer->property = property;
    observer->handler = std::move(handler);
    std::lock_guard lock(state_->mutex);
    state_->observers.push_back(observer);
    return Token([observer] { observer->isOver = true; });
}

// PulseAudio names its output after the way in which it is connected.
QString lastingUid(QString uid) {
    if (uid.startsWith(u"bluez_sink."))
        for (const char* inCall : {".handsfree_head_unit", ".headset_head_unit"}) uid.replace(inCall, ".a2dp_sink");
    return uid;
}

QString obstacleOf(const AudioDeviceInfo& device, AudioDevices::Direction direction) {
    if (device.isEmptySocket) return "Nothing is plugged into " + device.name;
    if (device.isSilenced) return device.name + " is muted in the desktop's settings";
    if (!device.isStuck[direction]) return {};
    return device.name + (direction == AudioDevices::Output ? " does not play" : " sends no sound");
}

} // namespace vela
