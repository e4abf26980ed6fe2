#pragma once

#include <QString>

// A layer and its variants never compete for one hot key or one kind of trigger event. Each function tells the user why
// the trigger can't be had, and answers an empty text when it can. A null variant stands for the layer itself.

namespace vela {

class HYVideoLayer;
class HYVideoLayerSetting;
class NMHotkey;

QString reasonAgainstTriggerEvent(qint64 type, const HYVideoLayer& layer, const HYVideoLayerSetting* variant);
QString reasonAgainstHotKey(const NMHotkey& hotkey, const HYVideoLayer& layer, const HYVideoLayerSetting* variant);

} // namespace vela
