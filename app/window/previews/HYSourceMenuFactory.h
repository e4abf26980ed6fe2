#pragma once

class QWidget;

namespace vela {

class HYAudioControl;
class HYClickableTextField;

// What lies over the picture of a monitor. Each finds its place within its parent.
namespace HYSourceMenuFactory {

// The name of what is shown, with a gear that says that it can be clicked. Hidden at first.
HYClickableTextField* createSourceLabel(QWidget* monitor);
HYAudioControl* createAudioMeter(QWidget* monitor);
// The source's label keeps clear of the meter, if there is one.
void setFrameOfSourceLabel(QWidget& label, bool hasMeter);
void setFrameOfAudioMeter(QWidget& meter);

} // namespace HYSourceMenuFactory

} // namespace vela
