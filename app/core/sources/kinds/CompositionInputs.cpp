#include "app/core/sources/kinds/CompositionInputs.h"

#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/templates/SavingDependencies.h"
#include "app/core/show/Show.h"
#include "app/core/sources/base/FileInputs.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/data/Values.h"

namespace vela {

static Ref<HYSourceRepository> repositoryOf(const HYSource& source) {
    const auto show = source.show();
    return show ? show->sourceRepository : nullptr;
}

static bool isLayerProvided(const Ref<RenderedSource>& source) {
    const auto known = std::dynamic_pointer_cast<HYSource>(source);
    return known && known->isLayerProvided();
}

void CompositionInputs::restore(const QVariant& identifiers) {
    const auto stored = mapValue(identifiers);
    const auto repository = repositoryOf(owner_);
    for (const QString& key : renderer_->ports().sourceInputKeys) {
        const QString identifier = stored ? stored->value(key).toString() : HYVideoSourceInputKeyDefaultValue;
        Ref<RenderedSource> source;
        if (identifier == HYVideoSourceInputKeyDefaultValue)
            source = renderer_->defaultSourceForInputKey(key);
        else if (repository)
            source = repository->sourceForIdentifier(identifier);
        renderer_->setSource(source, key);
        if (!identifier.isEmpty()) storedIdentifiers_.insert(key, identifier);
    }
}

QVariantMap CompositionInputs::identifiers() const {
    const auto repository = repositoryOf(owner_);
    QVariantMap identifiers;
    for (const QString& key : renderer_->ports().sourceInputKeys) {
        const auto source = renderer_->sourceForInputKey(key);
        const QString stored = storedIdentifiers_.value(key).toString();
        if (repository && repository->loader.isUnmade(stored) && (!source || source->identifier() == stored))
            identifiers.insert(key, stored);
        else if (source)
            identifiers.insert(key, isLayerProvided(source) ? HYVideoSourceInputKeyDefaultValue : source->identifier());
    }
    return identifiers;
}

void CompositionInputs::determineSavingDependencies(QVariantMap& dependencies) const {
    for (const auto& source : renderer_->allSources())
        if (source && !isLayerProvided(source)) addSavingDependency(dependencies, "sources", source->identifier());
    addFileInputsToSavingDependencies(*renderer_, dependencies);
}

void CompositionInputs::autoSelectSourceIfNeeded() {
    const QString key = renderer_->ports().inputAutoSelectionInputKey;
    const auto repository = repositoryOf(owner_);
    const bool isAllowed =
        owner_.creator() != HYSourceOfCreation::Restored && renderer_->creator() != HYSourceOfCreation::Restored;
    if (!isAllowed || !repository || !renderer_->ports().sourceInputKeys.contains(key)) return;
    if (renderer_->sourceForInputKey(key)) return;
    for (const auto& source : repository->sources())
        if (source.get() != &owner_ && renderer_->acceptsSource(*source, key))
            return void(renderer_->setSource(source, key));
}

} // namespace vela
