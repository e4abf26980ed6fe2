#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/ui/ViewController.h"

namespace vela {

class HYDevice;
class HYDeviceAudioSource;
class Show;

// The device's own settings for that medium, to set it for that show; or that another show is on air with it. Null when
// it has none.
Ref<ViewController> settingsOfDevice(const Ref<HYDevice>& device, const Ref<Show>& show, MediaType type);

// The format of the sound of any capture device that has no view of its own for it.
class DeviceSoundSettingsViewController : public ViewController {
protected:
    QWidget* loadView() override;
};

// How a source plays the sound of its device: the device's own settings, and the source's delay.
class SourceSoundSettingsViewController : public ViewController {
public:
    explicit SourceSoundSettingsViewController(const Ref<HYDeviceAudioSource>& source) : source_(source) {}

protected:
    QWidget* loadView() override;

private:
    const Ref<HYDeviceAudioSource> source_;
};

} // namespace vela
