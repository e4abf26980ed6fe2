#include "app/core/layers/FadingSound.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/sources/AudibleSource.h"

namespace vela {

FadingSound::FadingSound(HYVideoLayer& layer, const Ref<AudibleSource>& source)
    : source(source), layer_(weakOf(&layer)) {
    source->activateForRenderingTarget(HYRenderingTargetProgram);
}

FadingSound::~FadingSound() {
    source->deactivateForRenderingTarget(HYRenderingTargetProgram);
}

void FadingSound::begin() {
    source->unmuteLayer(shared_from_this());
}

void FadingSound::end() {
    source->muteLayer(shared_from_this());
}

AudioLayer::AudioState FadingSound::audioState() const {
    const auto layer = layer_.lock();
    return layer ? layer->audioStateOfSource(source->identifier()) : AudioState();
}

Ref<HYAudioSource> FadingSound::connectedAudioSource() const {
    return source;
}

} // namespace vela
