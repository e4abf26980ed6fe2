#pragma once

#include "platform/object/Object.h"
#include "platform/object/Result.h"

namespace vela {

class HYDocument;
class HYFilter;
class HYOutputDestination;
class HYSource;
class HYVideoLayer;
class HYVideoLayerSetting;

// What every road of remote control checks and does in the same way. An error has the text for the caller, and the
// status of HTTP as its code. None of them names a step of undo. Main thread.

// The live variant, else the one that is edited.
Ref<HYVideoLayerSetting> currentVariant(const HYVideoLayer& layer);
// Without an index at the bottom; one outside the stack means its nearer end.
Result<Ref<HYVideoLayer>> createLayer(HYDocument& document, const QString& layerType, std::optional<qint64> index);

Result<void> triggerVariantSignal(HYVideoLayerSetting& variant, const QString& signalKey);
Result<void> triggerSourceSignal(HYSource& source, const QString& signalKey);
Result<void> triggerFilterSignal(HYFilter& filter, const QString& signalKey);

Result<void> performSourceAction(HYSource& source, const QString& actionName);
Result<void> performSourceMediaControl(HYSource& source, const QString& command);

// Whether remote control may start and stop it at all.
Result<void> checkIsAPIStartStoppable(const HYOutputDestination& output);
// Nothing happens to one that is as it shall be.
Result<void> setOutputDestinationLive(HYOutputDestination& output, bool isLive);

} // namespace vela
