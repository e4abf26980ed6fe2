#pragma once

#include "app/core/interfaces/AudioLayer.h"
#include "platform/graphics/Image.h"

namespace vela {

class AudibleSource;
class HYVideoLayer;
class RenderedSource;

// A source that a change of variant has taken from its layer. It works on, and the layer goes on to show it and to be
// heard with its sound, as far as the layer's composition still has a share of it. Main thread, but for `audioState`
// and `picture`.
class FadingSound : public AudioLayer, public std::enable_shared_from_this<FadingSound> {
public:
    FadingSound(HYVideoLayer& layer, const Ref<RenderedSource>& source);
    ~FadingSound() override;

    const Ref<RenderedSource> source;
    // To be called before the layer lets go of the source's sound, so that there is no gap.
    void begin();
    void updateVolume();
    void end();
    // For each frame. None while the source has no picture.
    Image picture(double time, double frameDuration) const;

    AudioState audioState() const override;
    void setUserControlVolume(float) override {} // the layer's counts
    Ref<HYAudioSource> connectedAudioSource() const override;

private:
    const Weak<HYVideoLayer> layer_;
    Ref<AudibleSource> sound_; // null while it is not heard
};

} // namespace vela
