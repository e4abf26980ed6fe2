#include "platform/audio/AudioUnitClass.h"

namespace vela {

const AudioUnitClass& AudioUnitClass::of(AudioUnitKind kind) {
    static const AudioUnitClass* const all[] = {&matrixMixerClass(), &stereoMixerClass(), &varispeedClass(),
                                                &dynamicsClass(),    &delayClass(),       &genericOutputClass(),
                                                &deviceClass()};
    for (const auto* one : all)
        if (one->kind == kind) return *one;
    return genericOutputClass();
}

std::optional<AudioUnitClass::Found> AudioUnitClass::find(const AudioParameter& parameter) const {
    size_t first = 0;
    for (const auto& family : parameters) {
        if (family.info.parameter.id == parameter.id && family.info.parameter.scope == parameter.scope) {
            const uint32_t place = family.placeOf ? family.placeOf(parameter.element) : parameter.element;
            if (place < family.elements) {
                Found found{first + place, family.info};
                found.info.parameter = parameter;
                return found;
            }
        }
        first += family.elements;
    }
    return std::nullopt;
}

size_t AudioUnitClass::firstSlot(size_t family) const {
    size_t slot = 0;
    for (size_t i = 0; i < family; ++i) slot += parameters[i].elements;
    return slot;
}

size_t AudioUnitClass::slotCount() const {
    return firstSlot(parameters.size());
}

std::shared_ptr<AudioParameters> AudioUnitClass::makeParameters() const {
    auto values = std::make_shared<AudioParameters>(slotCount());
    size_t slot = 0;
    for (const auto& family : parameters)
        for (uint32_t i = 0; i < family.elements; ++i) values->set(slot++, family.info.initial);
    return values;
}

} // namespace vela
