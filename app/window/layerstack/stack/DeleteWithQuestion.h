#pragma once

#include "platform/object/Object.h"

namespace vela {

class HYVideoLayer;
class LayerStack;

// Both delete what the user chose, and ask first when something of it is on air. The answer is for these layers or
// variants alone: meanwhile remote control may have selected others.
void deleteWithQuestion(LayerStack& stack, const QList<Ref<Object>>& layers);
void deleteWithQuestion(HYVideoLayer& layer, const QList<Ref<Object>>& variants);

} // namespace vela
