#include "app/core/sources/repository/SourceComposition.h"

#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/sources/repository/HYSourceRepository.h"

namespace vela {

SourceComposition SourceComposition::of(const HYProtocolRenderer& live, const Ref<HYSource>& owner) {
    const auto* filter = dynamic_cast<const HYFilter*>(&live);
    const auto source = filter ? std::dynamic_pointer_cast<HYSource>(filter->parentSource().lock()) : owner;
    return {source ? source->identifier() : QString(), filter ? filter->identifier() : QString()};
}

Ref<HYProtocolRenderer> SourceComposition::in(const HYSourceRepository& repository) const {
    const auto found = repository.sourceForIdentifier(source);
    if (!found || filter.isEmpty()) return found ? found->composition() : nullptr;
    for (const auto& each : found->filters())
        if (each->identifier() == filter) return each;
    return nullptr;
}

} // namespace vela
