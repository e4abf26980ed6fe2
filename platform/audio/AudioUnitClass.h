#pragma once

#include "platform/audio/AudioKernel.h"

namespace vela {

// Parameters that differ in their element alone.
struct AudioParameterFamily {
    AudioParameterInfo info; // of the first
    uint32_t elements = 1;
    // The place of an element among them, when it is not its number; UINT32_MAX for none.
    uint32_t (*placeOf)(uint32_t element) = nullptr;
};

// What all units of a kind have in common. Each kind has its own file in units/ and a line in AudioUnitClass.cpp.
struct AudioUnitClass {
    AudioUnitKind kind;
    AudioUnitType type;
    uint32_t inputs = 1, outputs = 1; // buses at first
    uint32_t maximumInputs = 1, maximumOutputs = 1;
    bool hasBypass = false;
    std::vector<AudioParameterFamily> parameters;
    std::unique_ptr<AudioKernel> (*makeKernel)(const AudioKernelSetup& setup) = nullptr;

    // The parameter's slot among the unit's AudioParameters, and its description.
    struct Found {
        size_t slot;
        AudioParameterInfo info;
    };
    std::optional<Found> find(const AudioParameter& parameter) const;
    size_t slotCount() const;
    std::shared_ptr<AudioParameters> makeParameters() const;
    // The slot of the first parameter of a family.
    size_t firstSlot(size_t family) const;

    static const AudioUnitClass& of(AudioUnitKind kind);
};

const AudioUnitClass& matrixMixerClass();
const AudioUnitClass& stereoMixerClass();
const AudioUnitClass& varispeedClass();
const AudioUnitClass& dynamicsClass();
const AudioUnitClass& delayClass();
const AudioUnitClass& genericOutputClass();
const AudioUnitClass& deviceClass();

} // namespace vela
