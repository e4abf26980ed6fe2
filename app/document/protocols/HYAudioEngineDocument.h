#pragma once

#include "object/Object.h"
#include "protocols/AudioEngineDrift.h"

namespace vela {

class ListController;

// What the audio engine asks of the document that it belongs to.
class HYAudioEngineDocument {
public:
    virtual ~HYAudioEngineDocument() = default;
    virtual int uniqueIdentifier() const = 0;
    // The show's rate, in Hz.
    virtual double audioSampleRate() const = 0;
    // The layers in stack order, AudioLayers among them.
    virtual Ref<ListController> layersController() const = 0;
    // How the engine's clock compares to the host's: told by the engine, read by the document.
    virtual std::shared_ptr<AudioEngineDrift> audioEngineDriftMeter() const = 0;
};

} // namespace vela
