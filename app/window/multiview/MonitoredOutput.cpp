#include "app/window/multiview/MonitoredOutput.h"

namespace vela {

MonitoredOutput::MonitoredOutput(const Ref<Show>& show, const Ref<HYOutputDestination>& output)
    : HYSource(show), output_(make<HYOutputDestinationAsSource>(output)) {}

void MonitoredOutput::setup() {
    HYSource::setup();
    setIdentifier(output_->identifier());
    troubles = outputDestination()->troubles();
    observations_.push_back(outputDestination()->title.observe(
        this, [this](const QString& title) { nameFallback = title; }, New | Initial));
    observations_.push_back(output_->tallyState.observe(
        this, [this](HYTallyState state) { updateTallyState(state, this); }, New | Initial));
    observations_.push_back(
        output_->videoFrame.observe(this, [this](const VideoFrameRef& frame) { scheduleVideoFrame(frame); }));
}

void MonitoredOutput::startRolling(double time) {
    if (const auto source = output_->videoSource()) source->startRolling(time);
}

void MonitoredOutput::cycleWithLayerTime(double time, double frameDuration) {
    HYSource::cycleWithLayerTime(time, frameDuration);
    if (const auto source = output_->videoSource()) source->cycleWithLayerTime(time, frameDuration);
}

} // namespace vela
