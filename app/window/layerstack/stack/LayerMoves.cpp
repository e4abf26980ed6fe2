#include "LayerMoves.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"

namespace vela {

std::span<const LayerMove> layerMoves() {
    static constexpr LayerMove moves[] = {{"bringLayerToFront:", "Bring to Front", true, true},
                                          {"bringLayerForward:", "Bring Forward", true, false},
                                          {"sendLayerBackward:", "Send Backward", false, false},
                                          {"sendLayerToBack:", "Send to Back", false, true}};
    return moves;
}

bool LayerMove::isPossible(const HYVideoLayer& layer) const {
    const auto layers = layer.stack() ? layer.stack()->layers() : QList<LayerStack::Layer>();
    return !layers.isEmpty() && (isTowardsFront ? layers.first() : layers.last()).get() != &layer;
}

void LayerMove::perform(const HYVideoLayer& layer) const {
    if (!isPossible(layer)) return;
    const auto layers = layer.stack()->layers();
    const int index = int(std::ranges::find(layers, &layer, &LayerStack::Layer::get) - layers.begin());
    const int end = isTowardsFront ? 0 : int(layers.size()), next = isTowardsFront ? index - 1 : index + 2;
    layer.stack()->rearrangeLayers(index, goesAllTheWay ? end : next);
}

} // namespace vela
