#pragma once

#include "app/kinds/devices/DeviceDiscovery.h"
#include "platform/threads/Queue.h"

namespace vela {

class AudioDevices;
class Camera;
class Cameras;
class SoundCaptureDevice;

// Finds the system's cameras and sound inputs.
class NMMAVCaptureDeviceManager : public DeviceDiscovery {
public:
    using DeviceDiscovery::DeviceDiscovery;
    bool isInitilized() const override { return isInitilized_; }

protected:
    void setup() override;

private:
    // A function for any thread, which makes the call on the queue.
    template <typename... Arguments> auto onQueue(void (NMMAVCaptureDeviceManager::*call)(const Arguments&...));
    void begin();
    void captureDeviceWasConnected(const Ref<Camera>& camera);
    void captureDeviceWasDisconnected(const Ref<Camera>& camera);
    void updateSoundDevices();

    const Queue queue_{QStringLiteral("NMMAVCaptureDeviceManager")};
    std::atomic<bool> isInitilized_ = false;

    // The rest belongs to the queue.
    struct SoundInput {
        Ref<SoundCaptureDevice> device;
        std::vector<Token> observations;
    };
    std::shared_ptr<Cameras> cameras_;
    std::shared_ptr<AudioDevices> sound_;
    std::map<Ref<Camera>, Ref<NMMCaptureDevice>> cameraDevices_;
    std::map<QString, SoundInput> soundInputs_;
    Token cameraObservation_, soundObservation_;
};

} // namespace vela
