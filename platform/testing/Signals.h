// Sounds to feed units with, and measures of what comes out.
#pragma once

#include "platform/audio/AudioGraph.h"
#include "platform/testing/Testing.h"

#include <complex>
#include <numbers>

namespace vela::testing {

// How long simulated devices play to show that they don't drift, in seconds.
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
constexpr double Hour = 300; // the sanitizers take as long for it
#else
constexpr double Hour = 3600;
#endif

inline AudioTimeStamp at(double sampleTime) {
    AudioTimeStamp time;
    time.sampleTime = sampleTime;
    time.flags = AudioTimeStamp::SampleTimeValid;
    return time;
}

// A tone on all channels, in phase with the sample time.
inline AudioRenderCallback tone(double frequency, double rate, float amplitude = 0.5f) {
    return [=](uint32_t&, const AudioTimeStamp& time, uint32_t, uint32_t frames, const AudioBufferList& buffers) {
        for (const auto& buffer : buffers)
            for (uint32_t f = 0; f < frames; ++f)
                buffer.samples()[f] =
                    amplitude * float(std::sin(2 * std::numbers::pi * frequency / rate * (time.sampleTime + f)));
        return AudioOk;
    };
}

// One period of a tone whose length is a whole number of samples: faster than `tone`, for hours of it.
inline std::vector<float> period(double frequency, double rate) {
    std::vector<float> samples(size_t(std::lround(rate / frequency)));
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = float(std::sin(2 * std::numbers::pi * double(i) / double(samples.size())));
    return samples;
}

// Each sample tells its time and its channel; small enough to be added exactly.
inline float numbered(double sampleTime, uint32_t channel = 0) {
    return float(std::fmod(sampleTime, 4096) + 1) / 8192 * (channel % 2 ? -1 : 1);
}
inline AudioRenderCallback numbers() {
    return [](uint32_t&, const AudioTimeStamp& time, uint32_t, uint32_t frames, const AudioBufferList& buffers) {
        for (uint32_t i = 0; i < buffers.count; ++i)
            for (uint32_t f = 0; f < frames; ++f) buffers[i].samples()[f] = numbered(time.sampleTime + f, i);
        return AudioOk;
    };
}

// Counts the frames that a real device passes on as they were played. A busy machine breaks the sound now and then, so
// stretches add up; but only those of several buffers, so that a fault at each buffer's end leaves nothing.
class UnbrokenSound {
public:
    // For each frame, on one thread.
    void add(bool followsTheLast) {
        constexpr int shortest = 2048;
        stretch_ = followsTheLast ? stretch_ + 1 : 0;
        if (stretch_ >= shortest) frames_ += stretch_ == shortest ? shortest : 1;
    }
    // Checks two channels that play `numbered`.
    void addNumbered(uint32_t frames, const AudioBufferList& list) {
        for (uint32_t f = 0; f < frames; ++f) {
            const float left = list[0].samples()[f], next = numbered(last_ * 8192); // frame n holds n + 1
            add(left == next && list[1].samples()[f] == -next);
            last_ = left;
        }
    }
    // Waits for so many frames more.
    bool goesOnFor(int frames) const {
        return spinUntil([&, wanted = frames_ + frames] { return frames_ >= wanted; }, 60000);
    }

private:
    std::atomic<int> frames_{0};
    int stretch_ = 0;
    float last_ = 0;
};

// Renders a bus for some time, block by block, and keeps the first channel.
template <typename Renders>
std::vector<float> listen(Renders& unit, uint32_t blocks, uint32_t frames = 512, double from = 0, uint32_t bus = 0) {
    std::vector<float> heard;
    const auto buffers = makeAudioBufferList(2, frames);
    for (uint32_t i = 0; i < blocks; ++i) {
        uint32_t flags = 0;
        if (unit.render(flags, at(from + i * frames), bus, frames, *buffers)) return {};
        heard.insert(heard.end(), (*buffers)[0].samples(), (*buffers)[0].samples() + frames);
    }
    return heard;
}

inline float peakOf(const std::vector<float>& samples, size_t first = 0, size_t last = SIZE_MAX) {
    float peak = 0;
    for (size_t i = first; i < std::min(last, samples.size()); ++i) peak = std::max(peak, std::abs(samples[i]));
    return peak;
}
inline double decibels(double gain) {
    return 20 * std::log10(gain);
}

// The spectrum of the last 2^n samples in dB below a full tone, behind a window that lets nothing above -110 dB leak
// further than 8 lines.
inline std::vector<double> spectrum(const std::vector<float>& samples, size_t lines = 8192) {
    const size_t count = lines * 2;
    std::vector<std::complex<double>> values(count);
    for (size_t i = 0; i < count; ++i) {
        const double x = 2 * std::numbers::pi * double(i) / double(count);
        const double window = 0.27105140069342 - 0.43329793923448 * std::cos(x) + 0.21812299954311 * std::cos(2 * x) -
                              0.06592544638803 * std::cos(3 * x) + 0.01081174209837 * std::cos(4 * x) -
                              0.00077658482522 * std::cos(5 * x) + 0.00001388721735 * std::cos(6 * x);
        values[i] = samples[samples.size() - count + i] * window / 0.27105140069342;
    }
    for (size_t i = 1, j = 0; i < count; ++i) {
        size_t bit = count / 2;
        for (; j & bit; bit /= 2) j ^= bit;
        j ^= bit;
        if (i < j) std::swap(values[i], values[j]);
    }
    for (size_t length = 2; length <= count; length *= 2) {
        for (size_t start = 0; start < count; start += length) {
            for (size_t k = 0; k < length / 2; ++k) {
                const auto turned = values[start + k + length / 2] *
                                    std::polar(1.0, -2 * std::numbers::pi * double(k) / double(length));
                values[start + k + length / 2] = values[start + k] - turned;
                values[start + k] += turned;
            }
        }
    }
    std::vector<double> levels(lines);
    for (size_t i = 0; i < lines; ++i) levels[i] = decibels(std::max(1e-12, 2 * std::abs(values[i]) / double(count)));
    return levels;
}

// The strongest line beside the one at that frequency.
inline double strongestBeside(const std::vector<double>& levels, double frequency, double rate) {
    const double own = frequency / (rate / 2) * double(levels.size());
    double strongest = -999;
    for (size_t i = 0; i < levels.size(); ++i)
        if (std::abs(double(i) - own) > 9) strongest = std::max(strongest, levels[i]);
    return strongest;
}

} // namespace vela::testing
