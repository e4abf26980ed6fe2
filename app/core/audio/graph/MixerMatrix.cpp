#include "app/core/audio/graph/MixerMatrix.h"

#include "app/core/audio/graph/AudioLog.h"

#include <algorithm>

namespace vela {

namespace {

std::optional<AudioScope> unitScope(uint32_t scope) {
    if (scope == MixerMatrix::Input) return AudioScope::Input;
    if (scope == MixerMatrix::Output) return AudioScope::Output;
    return std::nullopt;
}

AudioParameter crosspoint(uint32_t inputBus, uint32_t outputBus, uint32_t side) {
    return {AudioMixerVolume, AudioScope::Global, (2 * inputBus + side) << 16 | (2 * outputBus + side)};
}

} // namespace

MixerMatrix::MixerMatrix() {
    for (auto& buses : freeBuses_)
        for (uint32_t bus = 0; bus < Buses; ++bus) buses.insert(buses.end(), bus);
}

void MixerMatrix::setUnit(const std::shared_ptr<AudioUnit>& unit) {
    std::lock_guard lock(mutex_);
    unit_ = unit;
}

std::shared_ptr<AudioUnit> MixerMatrix::unit() const {
    std::lock_guard lock(mutex_);
    return unit_;
}

std::unique_ptr<AudioParameterGroup> MixerMatrix::group() const {
    const auto mixer = unit();
    return mixer ? std::make_unique<AudioParameterGroup>(*mixer) : nullptr;
}

// Buses

uint32_t MixerMatrix::requestMixerBus(uint32_t bus, uint32_t scope) {
    std::lock_guard lock(mutex_);
    return scope <= Input && freeBuses_[scope].erase(bus) ? bus : NoBus;
}

uint32_t MixerMatrix::requestNextFreeMixerBus(uint32_t scope) {
    std::lock_guard lock(mutex_);
    if (scope > Input || freeBuses_[scope].empty()) return NoBus;
    return freeBuses_[scope].extract(freeBuses_[scope].begin()).value();
}

void MixerMatrix::releaseMixerBus(uint32_t bus, uint32_t scope) {
    std::lock_guard lock(mutex_);
    if (scope <= Input && bus < Buses) freeBuses_[scope].insert(bus);
}

size_t MixerMatrix::freeBusCount(uint32_t scope) const {
    std::lock_guard lock(mutex_);
    return scope <= Input ? freeBuses_[scope].size() : 0;
}

// Volumes

// A value that stays costs the next render nothing.
AudioStatus MixerMatrix::set(AudioUnit& unit, const AudioParameter& parameter, float volume) {
    float now = 0;
    if (!unit.parameter(parameter, now) && now == volume) return AudioOk;
    return unit.setParameter(parameter, volume);
}

AudioStatus MixerMatrix::setMatrixIOVolume(float volume, uint32_t bus, uint32_t scope) {
    if (bus == NoBus) return AudioOk;
    const auto mixer = unit();
    const auto side = unitScope(scope);
    if (!mixer) return AudioNotInitialized;
    if (bus >= Buses || !side) return AudioBadArgument;
    const AudioParameterGroup both(*mixer);
    AudioStatus status = AudioOk;
    for (uint32_t channel = 2 * bus; channel < 2 * bus + 2 && !status; ++channel) {
        status = set(*mixer, {AudioMixerVolume, *side, channel}, std::clamp(volume, 0.0f, 1.0f));
        if (status)
            logAudioError(status, QStringLiteral("ERROR while setting mixer volume for %1 channel number %2: %3")
                                      .arg(scope == Input ? "input" : "output")
                                      .arg(channel));
    }
    return status;
}

float MixerMatrix::matrixIOVolumeOnBus(uint32_t bus, uint32_t scope) const {
    const auto mixer = unit();
    const auto side = unitScope(scope);
    float volume = 0;
    const AudioStatus status = !mixer                  ? AudioNotInitialized
                               : bus >= Buses || !side ? AudioBadArgument
                                                       : mixer->parameter({AudioMixerVolume, *side, 2 * bus}, volume);
    logAudioError(status, "ERROR while getting mixer volume for IO bus: %1");
    return volume;
}

AudioStatus MixerMatrix::setMatrixCrosspointVolume(float volume, uint32_t inputBus, uint32_t outputBus) {
    if (inputBus >= Buses || outputBus >= Buses) return AudioBadArgument;
    const auto mixer = unit();
    if (!mixer) return AudioNotInitialized;
    const AudioParameterGroup both(*mixer);
    AudioStatus status = AudioOk;
    for (uint32_t side = 0; side < 2; ++side) {
        status = set(*mixer, crosspoint(inputBus, outputBus, side), std::clamp(volume, 0.0f, 2.0f));
        if (status)
            logAudioError(status, QStringLiteral("ERROR setting matrix volume %1 for input bus %2 output bus %3: %4")
                                      .arg(volume)
                                      .arg(inputBus)
                                      .arg(outputBus));
    }
    return status;
}

float MixerMatrix::matrixCrosspointVolume(uint32_t inputBus, uint32_t outputBus) const {
    const auto mixer = unit();
    float volume = 0;
    if (mixer && inputBus < Buses && outputBus < Buses)
        logAudioError(mixer->parameter(crosspoint(inputBus, outputBus, 0), volume), "ERROR getting matrix volume: %1");
    return volume;
}

AudioStatus MixerMatrix::setMatrixMasterVolume(float volume) {
    const auto mixer = unit();
    if (!mixer) return AudioNotInitialized;
    return logAudioError(
        set(*mixer, {AudioMixerVolume, AudioScope::Global, AudioMatrixMaster}, std::clamp(volume, 0.0f, 1.0f)),
        "ERROR setting matrix master volume: %1");
}

} // namespace vela
