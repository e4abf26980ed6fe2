#pragma once

#include "app/base/uikit/values/HYAudioMeterValues.h"
#include "platform/object/Object.h"

class QWidget;

namespace vela {

class HYAudioGraph;

// For `HYAudioControl::setLevelSource`: what leaves the mix that has the bus now. Silence once that mix is gone, or
// while the engine stands. Keeps neither.
std::function<HYAudioMeterValues()> levelSourceForMix(const Ref<HYAudioGraph>& engine, uint32_t bus);

// The dark place in which a meter lies, as high as a control.
QWidget* meterWell(QWidget* meter);

} // namespace vela
