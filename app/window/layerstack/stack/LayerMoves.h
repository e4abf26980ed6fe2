#pragma once

#include <span>

namespace vela {

class HYVideoLayer;

// One of the commands that give a layer another place in its stack.
struct LayerMove {
    const char *action, *title;
    bool isTowardsFront, goesAllTheWay;

    bool isPossible(const HYVideoLayer& layer) const;
    void perform(const HYVideoLayer& layer) const;
};

// In the order of menus.
std::span<const LayerMove> layerMoves();

} // namespace vela
