#pragma once

namespace vela {

class HYVideoLayer;
class Show;

// Takes from a layer that is about to join the show each hot key that a layer, variant, layer set or filter there has:
// one press would switch both.
void dropHotKeysInUse(HYVideoLayer& layer, const Show& show);

} // namespace vela
