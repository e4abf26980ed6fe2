#pragma once

#include "app/core/audio/virtualdevices/HYVirtualAudioDeviceManager.h"

namespace vela {

class HYAudioGraph;

// Has one engine play its mixes into the virtual audio devices of its document's outputs. Safe from any thread.
class EngineVirtualDevices : public Object {
public:
    explicit EngineVirtualDevices(const Ref<HYAudioGraph>& engine) : engine_(engine) {}

    // After the engine's rate has changed.
    void adjustVirtualAudioDevicesSampleRate();
    // Removes them all.
    void cleanup();

protected:
    void setup() override;

private:
    QList<Ref<HYVirtualAudioDevice>> devices() const;
    void update();

    const Weak<HYAudioGraph> engine_;
    std::mutex updating_;
    Token contentChanged_;
};

} // namespace vela
