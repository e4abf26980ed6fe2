#pragma once

#include "rendering/compositions/SourceBindings.h"

namespace vela {

class HYProtocolRenderer;
class HYSource;

// The sources that feed the composition of a source: how they are stored and chosen, and that they run while their
// owner does. An input may show the owner itself, which does not keep it running.
class CompositionInputs {
public:
    CompositionInputs(HYSource& owner, const Ref<HYProtocolRenderer>& renderer);

    // From identifiers by input; anything but a dictionary gives each input its default source.
    void restore(const QVariant& identifiers);
    // An input whose source the show has but could not make keeps its identifier, until it gets another.
    QVariantMap identifiers() const;
    void determineSavingDependencies(QVariantMap& dependencies) const;
    // Gives the input that the composition names for it the first source that fits, unless it has one.
    void autoSelectSourceIfNeeded();
    void moveToRenderingTarget(HYRenderingTarget target) { running_.moveTo(target); }

private:
    void followRenderer();

    HYSource& owner_;
    const Ref<HYProtocolRenderer> renderer_;
    SourceBindings running_;
    QVariantMap storedIdentifiers_; // as they were read
    Token observation_;
};

} // namespace vela
