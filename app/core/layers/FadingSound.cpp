#include "app/core/layers/FadingSound.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/AudibleSource.h"

namespace vela {

FadingSound::FadingSound(HYVideoLayer& layer, const Ref<RenderedSource>& source)
    : source(source), layer_(weakOf(&layer)) {
    source->activateForRenderingTarget(HYRenderingTargetProgram);
}

FadingSound::~FadingSound() {
    source->deactivateForRenderingTarget(HYRenderingTargetProgram);
}

void FadingSound::begin() {
    sound_ = AudibleSource::audioSourceOf(source);
    if (sound_) sound_->unmuteLayer(shared_from_this());
}

void FadingSound::updateVolume() {
    if (sound_) sound_->updateVolume();
}

void FadingSound::end() {
    if (sound_) sound_->muteLayer(shared_from_this());
}

Image FadingSound::picture(double time, double frameDuration) const {
    if (!source->isVideoSource()) return {};
    source->cycleWithLayerTime(time, frameDuration);
    const auto frame = source->getVideoFrameForTime(time);
    return frame ? frame->videoFrame() : Image();
}

AudioLayer::AudioState FadingSound::audioState() const {
    const auto layer = layer_.lock();
    return layer ? layer->audioStateOfSource(source->identifier()) : AudioState();
}

Ref<HYAudioSource> FadingSound::connectedAudioSource() const {
    return sound_;
}

} // namespace vela
