#pragma once

#include "platform/audio/AudioGraph.h"

namespace vela {

// Steps that the engine and its subgraphs share when they make and set units. Statuses are those of the first call that
// failed.

struct AudioNodeUnit {
    AudioGraph::Node node = 0;
    std::shared_ptr<AudioUnit> unit;
};
// A compressor and expander at -10 dB and 10 dB of head room, and -70 dB.
AudioNodeUnit HYAudioUnitCreateDynamicsUnit(AudioGraph& graph);
// Only delays: nothing dry, no feedback, no filter.
AudioNodeUnit HYAudioUnitCreateDelayUnit(AudioGraph& graph, float delayTime, double sampleRate);

AudioStatus HYAudioUnitSetSampleRate(AudioUnit& unit, AudioScope scope, uint32_t element, double sampleRate);
// Gives the unit that many buses, all of one format. None at all only sets the number.
AudioStatus HYAudioUnitSetBusses(AudioUnit& unit, AudioScope scope, uint32_t count, uint32_t channels,
                                 double sampleRate);
AudioStatus HYAudioUnitSetCrosspointVolume(AudioUnit& matrix, uint32_t inputChannel, uint32_t outputChannel,
                                           float volume);

// A ramp over some frames. None for a parameter that cannot ramp. Nobody calls it yet.
std::optional<AudioParameterEvent> HYAudioUnitCreateRampedParameterEvent(const AudioUnit& unit,
                                                                         const AudioParameter& parameter,
                                                                         uint32_t frames, float start, float end);
// A ramp that is under way, and what to do when it has ended. Kept by who watches the parameter.
struct HYAudioUnitScheduledParameter {
    AudioParameterEvent event;
    Block completionHandler;
};

// The format in words, for the log.
QString HYAudioUnitCreateStringFromAudioStreamBasicDescription(const AudioStreamDescription& format);

} // namespace vela
