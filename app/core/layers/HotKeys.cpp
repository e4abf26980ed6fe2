#include "app/core/layers/HotKeys.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/show/Show.h"
#include "app/core/sources/base/SourceFilters.h"
#include "app/core/sources/repository/HYSourceRepository.h"

namespace vela {

static QSet<NMHotkey> hotKeysInUse(const Show& show) {
    QSet<NMHotkey> keys;
    for (const auto& layer : show.layers->layers()) {
        keys << layer->trigger();
        for (const NMHotkey& key : layer->inputTriggers()) keys << key;
        for (const auto& setting : layer->settings()) keys << setting->triggerHotKey();
    }
    if (show.layerSetManager)
        for (const auto& set : show.layerSetManager->layerSets()) keys << set->triggerHotKey();
    if (show.sourceRepository)
        for (const auto& source : show.sourceRepository->sources())
            for (const auto& filter : source->filters())
                for (const NMHotkey& key : source->filterChain().hotKeysForFilter(*filter)) keys << key;
    return keys;
}

void dropHotKeysInUse(HYVideoLayer& layer, const Show& show) {
    const QSet<NMHotkey> taken = hotKeysInUse(show);
    if (taken.contains(layer.trigger())) layer.trigger = NMHotkey();
    for (const auto& setting : layer.settings())
        if (taken.contains(setting->triggerHotKey())) setting->triggerHotKey = NMHotkey();
    auto ofInputs = layer.inputTriggers();
    if (ofInputs.removeIf([&](const auto& entry) { return taken.contains(entry.value()); }))
        layer.inputTriggers = ofInputs;
}

} // namespace vela
