#pragma once

#include "platform/audio/AudioKernel.h"

namespace vela {

// One unit as a plan knows it.
class AudioRenderStep {
public:
    using Notifications = std::vector<std::shared_ptr<const AudioRenderNotification>>;
    struct Input {
        const AudioRenderStep* step = nullptr; // of the same plan; else …
        std::shared_ptr<AudioUnit> unit;       // of no graph; else …
        std::shared_ptr<const AudioRenderCallback> callback;
        uint32_t bus = 0;
    };

    AudioStatus render(AudioRender& render) const;

    // For kernels: has an input bus fill the buffers. Silences them when that fails or nothing is connected.
    AudioStatus pull(uint32_t bus, AudioRender& render) const;
    bool isConnected(uint32_t bus) const;

    int32_t node = 0;
    std::shared_ptr<AudioKernel> kernel; // null until the unit is initialised
    uint32_t maximumFrames = 0;
    std::vector<uint32_t> outputChannels; // by bus
    std::vector<Input> inputs;
    Notifications notifications;

private:
    void notify(uint32_t flags, const AudioRender& render) const;
};

// Everything that the rendering of some units needs, as it is between two changes.
struct AudioRenderPlan {
    std::vector<AudioRenderStep> steps; // by node
    const AudioRenderStep* find(int32_t node) const;
};

// Units that are configured under one lock and rendered by one plan: those of a graph, or a single one.
class AudioRenderNetwork {
public:
    std::mutex mutex;              // guards all wiring
    std::vector<AudioUnit*> units; // by node
    Published<AudioRenderPlan> plan{std::make_unique<AudioRenderPlan>()};

    AudioStatus render(int32_t node, AudioStatus missing, uint32_t& flags, const AudioTimeStamp& time, uint32_t bus,
                       uint32_t frames, const AudioBufferList& buffers) const;
};

// Holds a network's lock while something in it is changed. `publish` ends that: renders then see the wiring as it is
// now, nobody uses the one before any more, and what it alone held is freed outside the lock.
class AudioRewiring {
public:
    explicit AudioRewiring(AudioRenderNetwork& network) : network_(network), lock_(network.mutex) {}
    void publish();

private:
    AudioRenderNetwork& network_;
    std::unique_lock<std::mutex> lock_;
};

// What the configuring threads know of a unit.
struct AudioUnit::Wiring {
    struct Input {
        std::shared_ptr<const AudioRenderCallback> callback;
        std::shared_ptr<AudioUnit> unit; // of no graph
        AudioUnit* neighbour = nullptr;  // of the same graph
        uint32_t bus = 0;
    };
    struct Bus {
        AudioStreamDescription format = AudioStreamDescription::planarFloat(48000, 2);
        bool isSet = false; // until it is, an input has the format of the output
    };
    std::vector<Bus>& buses(AudioScope scope) { return scope == AudioScope::Input ? inputBuses : outputBuses; }

    std::shared_ptr<AudioRenderNetwork> network;
    int32_t node = 0;
    std::vector<Input> inputs;
    std::vector<Bus> inputBuses, outputBuses;
    AudioRenderStep::Notifications notifications;
    uint32_t maximumFrames = 4096;
    std::shared_ptr<AudioKernel> kernel;
};

} // namespace vela
