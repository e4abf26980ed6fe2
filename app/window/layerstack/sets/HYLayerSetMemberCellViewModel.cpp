#include "HYLayerSetMemberCellViewModel.h"

#include "app/core/layers/HYVideoLayer.h"

namespace vela {

using Action = HYLayerSetMemberLayerSetting::Action;

HYLayerSet::Member HYLayerSetMemberCellViewModel::member() const {
    for (const auto& each : layerSet->members())
        if (each->layer() == layer) return each;
    return nullptr;
}

int HYLayerSetMemberCellViewModel::selectedActionIndex() const {
    const auto own = member();
    return own ? Live + int(own->action().kind) : NotInSet;
}

void HYLayerSetMemberCellViewModel::setSelectedActionIndex(int index) const {
    if (index == selectedActionIndex() || index < NotInSet || index > ForceOff) return;
    const auto own = member();
    if (index == NotInSet) {
        auto members = layerSet->members();
        members.removeAll(own);
        layerSet->members = members;
    } else if (const Action action{Action::Kind(index - Live)}; own) {
        own->action = action;
    } else {
        layerSet->appendLayerSetting(action, layer);
    }
}

int HYLayerSetMemberCellViewModel::selectedVariantIndex() const {
    if (selectedActionIndex() != Live) return -1;
    const auto identifier = member()->action().variant;
    if (!identifier) return 0;
    const int position = int(layer->settings().indexOf(layer->settingWithIdentifier(*identifier)));
    return position < 0 ? -1 : firstVariantIndex + position;
}

void HYLayerSetMemberCellViewModel::setSelectedVariantIndex(int index) const {
    const auto own = member();
    if (!own || index == selectedVariantIndex()) return;
    if (index < firstVariantIndex)
        own->action = Action{Action::Live};
    else if (const auto setting = layer->settings().value(index - firstVariantIndex))
        own->action = Action{Action::Live, setting->identifier()};
}

bool HYLayerSetMemberCellViewModel::showsVariantDropdown() const {
    return selectedActionIndex() == Live && layer->settings().size() > 1;
}

} // namespace vela
