#pragma once

class QWidget;

namespace vela {

class HYClickableTextField;

// What lies over the picture of a monitor. Each finds its place within its parent.
namespace HYSourceMenuFactory {

// The name of what is shown, with a gear that says that it can be clicked. Hidden at first.
HYClickableTextField* createSourceLabel(QWidget* monitor);
void setFrameOfSourceLabel(QWidget& label);
void setFrameOfAudioMeter(QWidget& meter);

} // namespace HYSourceMenuFactory

} // namespace vela
