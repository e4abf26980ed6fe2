#include "app/core/audio/inputs/InputSubgraphs.h"

#include "app/core/audio/devices/HYDeviceAudioSourceCoreAudioDeviceSubgraph.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/inputs/HYDeviceAudioSourceEffectsSubgraph.h"
#include "app/core/audio/inputs/HYMovieSourceAudioSubgraph.h"
#include "app/core/interfaces/AudioInputDevice.h"

namespace vela {

namespace {

Ref<HYAudioInputSubgraph> withEffects(HYAudioGraph& engine, const Ref<HYAudioInputSubgraph>& input) {
    input->attachSubgraph(make<HYDeviceAudioSourceEffectsSubgraph>(engine));
    return input;
}

// A film's subgraph that has asked to be replaced has sound of another rate now.
const HYMovieSourceAudioSubgraph* filmThatGoesOn(const Ref<HYAudioSubgraph>& before) {
    const auto* film = dynamic_cast<const HYMovieSourceAudioSubgraph*>(before.get());
    return film && !film->resetRequested() ? film : nullptr;
}

} // namespace

Ref<HYAudioSubgraph> makeInputSubgraph(const Ref<HYAudioGraph>& engine, const Ref<HYAudioSource>& source,
                                       const Ref<HYAudioSubgraph>& before) {
    const auto provider = source->audioDataProvider();
    switch (source->audioInputKind()) {
    case AudioInputKind::Own:
        return source->makeAudioSubgraph(engine);
    case AudioInputKind::Movie:
        return provider ? make<HYMovieSourceAudioSubgraph>(*engine, provider, filmThatGoesOn(before)) : nullptr;
    case AudioInputKind::Pushed:
        if (!provider) return nullptr;
        return withEffects(*engine, make<HYDeviceAudioSourceGenericSubgraph>(*engine, provider));
    case AudioInputKind::Device:
        break;
    }
    const auto device = source->audioInputDevice();
    if (!device) return nullptr;
    Ref<DeviceSubgraph> input = HYDeviceAudioSourceCoreAudioDeviceSubgraph::create(*engine, device);
    if (!input) input = make<DeviceSubgraph>(*engine, device);
    input->mapChannels(source->channelMap());
    return withEffects(*engine, input);
}

Ref<HYAudioSubgraph> makeStampedInputSubgraph(HYAudioGraph& engine, const Ref<HYAudioDataProvider>& provider) {
    return withEffects(engine, HYDeviceAudioSourceGenericSubgraph::forStampedSound(engine, provider));
}

} // namespace vela
