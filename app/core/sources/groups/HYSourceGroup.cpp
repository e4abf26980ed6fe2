#include "app/core/sources/groups/HYSourceGroup.h"

#include "app/core/sources/HYSource.h"

namespace vela {

void HYSourceGroup::addSource(const Ref<HYSource>& source, const QString& belowSourceWithIdentifier) {
    const auto above = std::find_if(sources.cbegin(), sources.cend(),
                                    [&](const auto& one) { return one->identifier() == belowSourceWithIdentifier; });
    sources.insert(above == sources.cend() ? sources.size() : above - sources.cbegin() + 1, source);
}

QVariantMap HYSourceGroup::dictionaryRepresentation() const {
    QVariantList identifiers;
    for (const auto& source : sources) identifiers.append(source->identifier());
    for (const auto& [index, identifier] : unmadeSources)
        identifiers.insert(std::min(index, identifiers.size()), identifier);
    return {{"groupItem", groupItem->dictionaryRepresentation()}, {"sources", identifiers}};
}

} // namespace vela
