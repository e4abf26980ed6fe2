#pragma once

#include "app/core/interfaces/AudioLayer.h"

namespace vela {

class AudibleSource;
class HYVideoLayer;

// A source that a change of variant has taken from its layer. It works on, and is heard through the layer as far as
// that has a share of it. Main thread, but for `audioState`.
class FadingSound : public AudioLayer, public std::enable_shared_from_this<FadingSound> {
public:
    FadingSound(HYVideoLayer& layer, const Ref<AudibleSource>& source);
    ~FadingSound() override;

    const Ref<AudibleSource> source;
    // To be called before the layer lets go of the source's sound, so that there is no gap.
    void begin();
    void end();

    AudioState audioState() const override;
    void setUserControlVolume(float) override {} // the layer's counts
    Ref<HYAudioSource> connectedAudioSource() const override;

private:
    const Weak<HYVideoLayer> layer_;
};

} // namespace vela
