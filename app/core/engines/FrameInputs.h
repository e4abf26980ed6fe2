#pragma once

#include "platform/composition/RenderArguments.h"

#include <QVariant>

// What program and preview alike give to a composition for a frame, and read from it afterwards.

namespace vela {

class HYRenderer;

// Passes over an input that the composition does not have.
void feedInput(HYRenderer& renderer, const QString& key, const QVariant& value);
// The modifier keys of the frame's event, else those that are held while the application is active.
void feedModifierKeys(HYRenderer& renderer, const RenderArguments& arguments);
// None when the composition has no such output; one without a value is off.
std::optional<bool> outputFlag(const HYRenderer& renderer, const QString& key);

} // namespace vela
