#include "app/kinds/devices/cameras/NMMAVCaptureDeviceManager.h"

#include "app/kinds/devices/cameras/NMMAVCaptureDevice.h"
#include "app/kinds/devices/cameras/SoundCaptureDevice.h"
#include "platform/capture/Cameras.h"

namespace vela {

static const bool added = DeviceDiscoveries::shared().add<NMMAVCaptureDeviceManager>("NMMAVCaptureDeviceManager");

template <typename... Arguments>
auto NMMAVCaptureDeviceManager::onQueue(void (NMMAVCaptureDeviceManager::*call)(const Arguments&...)) {
    return [weak = weakOf(this), queue = queue_, call](const Arguments&... arguments) {
        queue.async([weak, call, arguments...] {
            if (const auto self = weak.lock()) ((*self).*call)(arguments...);
        });
    };
}

void NMMAVCaptureDeviceManager::setup() {
    onQueue (&NMMAVCaptureDeviceManager::begin)();
}

void NMMAVCaptureDeviceManager::begin() {
    sound_ = AudioDevices::shared();
    soundObservation_ =
        sound_->observe(0, AudioDevices::DeviceList, onQueue(&NMMAVCaptureDeviceManager::updateSoundDevices));
    updateSoundDevices();
    cameras_ = Cameras::shared();
    cameraObservation_ = cameras_->observe(onQueue(&NMMAVCaptureDeviceManager::captureDeviceWasConnected),
                                           onQueue(&NMMAVCaptureDeviceManager::captureDeviceWasDisconnected));
    queue_.async([self = refOf(this)] { self->isInitilized_ = true; }); // behind the cameras that are there
}

void NMMAVCaptureDeviceManager::captureDeviceWasConnected(const Ref<Camera>& camera) {
    if (camera->identity.modelID == VirtualDeviceModelID) return;
    didAddCaptureDevice(cameraDevices_[camera] = make<NMMAVCaptureDevice>(camera));
}

void NMMAVCaptureDeviceManager::captureDeviceWasDisconnected(const Ref<Camera>& camera) {
    if (const auto listed = cameraDevices_.extract(camera)) didRemoveCaptureDevice(listed.mapped());
}

void NMMAVCaptureDeviceManager::updateSoundDevices() {
    const auto inputs = SoundCaptureDevice::inputsOf(*sound_);
    std::erase_if(soundInputs_, [&](const auto& entry) {
        const bool isGone = std::ranges::find(inputs, entry.first, &AudioDeviceInfo::uid) == inputs.end();
        if (isGone) didRemoveCaptureDevice(entry.second.device);
        return isGone;
    });
    const auto update = onQueue(&NMMAVCaptureDeviceManager::updateSoundDevices);
    for (const AudioDeviceInfo& info : inputs) {
        SoundInput& input = soundInputs_[info.uid];
        if (input.device) {
            input.device->updateCaptureDevice(info);
            continue;
        }
        input.device = make<SoundCaptureDevice>(info);
        for (auto property : {AudioDevices::SampleRate, AudioDevices::HasChanged, AudioDevices::Obstacle})
            input.observations.push_back(sound_->observe(info.id, property, update));
        didAddCaptureDevice(input.device);
    }
}

} // namespace vela
