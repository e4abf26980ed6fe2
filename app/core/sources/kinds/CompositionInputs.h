#pragma once

#include "platform/object/Object.h"

namespace vela {

class HYProtocolRenderer;
class HYSource;

// The sources that feed the composition of a source: how they are stored and chosen.
class CompositionInputs {
public:
    CompositionInputs(HYSource& owner, const Ref<HYProtocolRenderer>& renderer) : owner_(owner), renderer_(renderer) {}

    // From identifiers by input; anything but a dictionary gives each input its default source.
    void restore(const QVariant& identifiers);
    // An input whose source the show has but could not make keeps its identifier, until it gets another.
    QVariantMap identifiers() const;
    void determineSavingDependencies(QVariantMap& dependencies) const;
    // Gives the input that the composition names for it the first source that fits, unless it has one.
    void autoSelectSourceIfNeeded();

private:
    HYSource& owner_;
    const Ref<HYProtocolRenderer> renderer_;
    QVariantMap storedIdentifiers_; // as they were read
};

} // namespace vela
