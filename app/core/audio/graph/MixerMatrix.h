#pragma once

#include "platform/audio/AudioUnit.h"

#include <set>

namespace vela {

// The engine's mixer: 128 stereo inputs into 128 stereo outputs, a gain for each pair. Knows which buses are free.
// Volumes may be set from any thread; the next render leads each to its new value.
class MixerMatrix {
public:
    static constexpr uint32_t Buses = 128, NoBus = 0xFFFFFFFF;
    enum Scope : uint32_t { Output = 0, Input = 1 };

    MixerMatrix();

    // The unit that mixes, null while there is none. Volumes go with it.
    void setUnit(const std::shared_ptr<AudioUnit>& unit);

    // NoBus when it is taken, or none is free.
    uint32_t requestMixerBus(uint32_t bus, uint32_t scope);
    uint32_t requestNextFreeMixerBus(uint32_t scope);
    void releaseMixerBus(uint32_t bus, uint32_t scope);
    size_t freeBusCount(uint32_t scope) const;

    // From 0 to 1, crosspoints to 2; others are brought into that range.
    AudioStatus setMatrixIOVolume(float volume, uint32_t bus, uint32_t scope);
    float matrixIOVolumeOnBus(uint32_t bus, uint32_t scope) const;
    AudioStatus setMatrixCrosspointVolume(float volume, uint32_t inputBus, uint32_t outputBus);
    float matrixCrosspointVolume(uint32_t inputBus, uint32_t outputBus) const;
    AudioStatus setMatrixMasterVolume(float volume);

    // Until it goes, renders keep the volumes from before, and then see all new ones at once.
    std::unique_ptr<AudioParameterGroup> group() const;

private:
    std::shared_ptr<AudioUnit> unit() const;
    AudioStatus set(AudioUnit& unit, const AudioParameter& parameter, float volume);

    mutable std::mutex mutex_;
    std::shared_ptr<AudioUnit> unit_;
    std::set<uint32_t> freeBuses_[2]; // by scope
};

} // namespace vela
