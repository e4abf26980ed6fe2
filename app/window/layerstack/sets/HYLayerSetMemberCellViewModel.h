#pragma once

#include "app/core/layers/sets/HYLayerSet.h"

namespace vela {

// What a set does to one layer, which may or may not be a member, in the numbers of the editor's controls. It keeps
// nothing: it reads and writes the set.
struct HYLayerSetMemberCellViewModel {
    enum ActionIndex { NotInSet = 0, Live = 1, Off = 2, ForceOff = 3 };
    // Of the variant chooser: the edit variant, a line, and from here on the layer's variants.
    static constexpr int firstVariantIndex = 2;

    Ref<HYLayerSet> layerSet;
    Ref<HYVideoLayer> layer;

    // The first one for the layer; null without one.
    HYLayerSet::Member member() const;
    int selectedActionIndex() const;
    void setSelectedActionIndex(int index) const;
    // -1 unless it goes live with a variant that the layer has.
    int selectedVariantIndex() const;
    void setSelectedVariantIndex(int index) const;
    bool showsVariantDropdown() const;
};

} // namespace vela
