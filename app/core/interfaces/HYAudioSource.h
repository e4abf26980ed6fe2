#pragma once

#include "app/core/interfaces/AudioLayer.h"

#include <QList>

namespace vela {

class AudioInputDevice;
class HYAudioDataProvider;
class HYAudioGraph;
class HYAudioSubgraph;

// How the audio engine takes in a source's sound.
enum class AudioInputKind {
    Pushed, // the source gives buffers as they come
    Movie,  // the source gives buffers ahead of time
    Device, // the source plays a sound device, which it may share with others
    Own     // the source brings its own subgraph
};

// What the audio engine and the mixes know of a source. Sources are Objects that also derive from this. From any
// thread: the engine calls all of this on its queue, so whoever calls the engine must hold no lock that it needs.
class HYAudioSource {
public:
    virtual ~HYAudioSource() = default;

    struct AudioState {
        QString identifier;
        double volume = 0; // of the loudest layer on air
        double gain = 1;   // set by the operator; both linear
        bool muted = true;
    };
    virtual AudioState audioState() const = 0;
    // The layers through which the source is heard.
    virtual QList<Ref<AudioLayer>> connectedLayers() const = 0;

    // The engine tells where the source's sound enters it, whenever that changes; null once it is disconnected. To be
    // held weakly.
    virtual void setSubgraph(const Ref<HYAudioSubgraph>& subgraph) = 0;

    virtual AudioInputKind audioInputKind() const { return AudioInputKind::Pushed; }
    // Names the source in the log, such as "movie source X".
    virtual QString audioDescription() const = 0;
    // Who gives the buffers: for the kinds Pushed and Movie.
    virtual Ref<HYAudioDataProvider> audioDataProvider() const { return nullptr; }
    // For the kind Device: the channels for left and right, as far as the device has them.
    virtual Ref<AudioInputDevice> audioInputDevice() const { return nullptr; }
    virtual QList<int> channelMap() const { return {0, 1}; }
    // For the kind Own.
    virtual Ref<HYAudioSubgraph> makeAudioSubgraph(const Ref<HYAudioGraph>&) { return nullptr; }
};

} // namespace vela
