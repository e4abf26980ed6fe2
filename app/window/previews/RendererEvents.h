#pragma once

#include "platform/composition/RenderArguments.h"

class QKeyEvent;
class QMouseEvent;

// Mouse and keys as compositions get them.

namespace vela {

RendererEvent rendererEvent(const QMouseEvent& event);
// None for a modifier by itself, and for the releases between the repeats of a key that is held.
std::optional<RendererEvent> rendererEvent(const QKeyEvent& event);

} // namespace vela
