#pragma once

#include "app/core/audio/core/HYAudioDSP.h"

#include <array>
#include <vector>

namespace vela {

// How loud each channel of a stretch of sound is; of more than eight channels the first eight. Small, since there are
// many and the real-time thread visits each.
struct HYAudioLevels {
    enum Scale : uint32_t { Linear = 0, Decibels = 2 };
    static constexpr uint32_t MostChannels = 8;
    using Values = std::array<float, MostChannels>;

    explicit HYAudioLevels(uint32_t channels = 0, Scale scale = Linear, float value = 0);

    uint32_t channelCount;
    Scale scale;
    Values peak;
    Values filteredPeak; // what meters show: rises at once and falls slowly
    Values averagePower; // mean square
    Values rms;
};

void HYAudioLevelsClearWithValue(HYAudioLevels& levels, float value);
// From planar floats, one buffer for each channel; else AudioBadArgument.
AudioStatus HYAudioLevels_CalculateSignalMetrics(const AudioBufferList& list, uint32_t frames, HYAudioLevels& levels);
AudioStatus HYAudioLevels_MagToDB(HYAudioLevels& levels);
// By a linear factor.
AudioStatus HYAudioLevels_Scale(HYAudioLevels& levels, float factor);
// AudioBadArgument when the other has more channels.
AudioStatus HYAudioLevels_Add(HYAudioLevels& levels, const HYAudioLevels& other); // nobody calls it yet

// The mean of the latest values. The window counts as full of zeros at first.
class HYAudioMovingAverage {
public:
    // A window of 0 values averages nothing: the answer is the value itself.
    explicit HYAudioMovingAverage(size_t window = 0) : values_(window) {}
    float with(float value);
    void clear();

private:
    std::vector<float> values_;
    size_t index_ = 0;
    double sum_ = 0;
};

// Lets levels rise and fall at a limited speed: attack and release in full scales (1, or 240 dB) a second.
class HYAudioLevelsBallisticsFilter {
public:
    HYAudioLevelsBallisticsFilter(uint32_t channels, HYAudioLevels::Scale scale, double attack, double release);
    // Changes the filtered peak, the average power and the RMS. `hostTime` is the time of the sound. The first call
    // after the start or a clear only sets the clock. AudioBadArgument for another scale or number of channels.
    AudioStatus filter(HYAudioLevels& levels, uint64_t hostTime);
    void clearWithValue(float value);

private:
    const double attack_, release_;
    HYAudioLevels target_, output_;
    uint64_t lastHostTime_ = 0;
};

// All that turns buffers into the levels of a meter: measured, averaged, in decibels, and calmed. Used by one thread.
class AudioLevelMeter {
public:
    AudioLevelMeter(double sampleRate, uint32_t bufferFrames, uint32_t channels = 2);
    // When it fails the levels say silence. Neither allocates nor locks.
    AudioStatus measure(const AudioBufferList& list, uint32_t frames, uint64_t hostTime, HYAudioLevels& levels);

private:
    std::vector<HYAudioMovingAverage> short_, long_; // by channel: 0.2 and 0.6 s
    HYAudioLevelsBallisticsFilter ballistics_;
};

} // namespace vela
