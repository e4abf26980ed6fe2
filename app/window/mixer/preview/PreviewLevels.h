#pragma once

#include "app/base/uikit/values/HYAudioMeterValues.h"
#include "app/core/audio/core/HYAudioLevelsNonRealtimeHelper.h"
#include "app/core/audio/players/HYPlayerTap.h"

namespace vela {

// Scales the sound of a preview by a gain, and measures it at the pace at which it is heard. The player's thread brings
// the sound, the display link's reads the levels.
class PreviewLevels : public HYPlayerTapDelegate {
public:
    std::atomic<float> gain = 1;

    void playerTapDidPrepare(const Ref<HYPlayerTap>&, const AudioStreamDescription&) override {}
    void playerTapDidFinalize(const Ref<HYPlayerTap>&) override {}
    void playerTapProcess(const AudioBufferList& buffers, const AudioStreamDescription& format,
                          uint32_t frames) override;
    // Silence unless it plays, and then it begins afresh.
    HYAudioMeterValues read(bool isPlaying, float volume);

private:
    std::optional<std::vector<float>> levelsNow(float volume); // under the mutex

    std::mutex mutex_; // for the rest
    std::unique_ptr<HYAudioLevelsNonRealtimeHelper> levelsHelper_;
    double sampleRate_ = 0, lastRead_ = 0; // the second in the host's seconds; 0 for never
    int64_t sampleTime_ = 0, readSampleTime_ = 0;
};

} // namespace vela
