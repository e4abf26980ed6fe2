#pragma once

#include "app/core/outputs/HYOutputDestinationAsSource.h"

namespace vela {

// Puts an output into an image well, which shows sources. It is in no repository.
class MonitoredOutput : public HYSource {
public:
    MonitoredOutput(const Ref<Show>& show, const Ref<HYOutputDestination>& output);
    Ref<HYOutputDestination> outputDestination() const { return output_->outputDestination(); }

    HYSourceCategory category() const override { return HYSourceCategory::Others; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
    bool shouldUseFrameScheduler() const override { return false; }
    bool hasAudio() const override { return output_->hasAudio(); }
    std::optional<HYAudioMeterValues> meterValues() const override { return output_->levelMeterAverage(); }
    // A film that feeds the output hears the time from here while that is not running.
    void startRolling(double time) override;
    void cycleWithLayerTime(double time, double frameDuration) override;

protected:
    void setup() override;
    void didActivate() override { output_->activate(); }
    void didDeactivate() override { output_->deactivate(); }

private:
    const Ref<HYOutputDestinationAsSource> output_;
    std::vector<Token> observations_;
};

} // namespace vela
