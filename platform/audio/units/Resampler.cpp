#include "platform/audio/units/Resampler.h"

#include "platform/frames/Vectorized.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <mutex>
#include <numbers>
#include <numeric>
#include <tuple>

namespace vela {

// A low pass cut into phases: row p weighs the input around a point p / phases behind a frame.
struct Resampler::Filter {
    int taps, phases;
    std::vector<float> rows; // phases + 1 of them
};

namespace {

constexpr int BaseTaps = 80;         // at the lower of both rates; half as many from …
constexpr double EasyRate = 48000;   // … this one on, which leaves twice the room between 20 kHz and its mirror image
constexpr int LeastPhases = 512;     // between them rows are interpolated
constexpr double KaiserBeta = 10.1;  // 100 dB
constexpr double MostGliding = 1e-3; // of the speed, until frames fall on frames
constexpr uint32_t Run = 16;         // frames that nearly share their weights, while clocks differ by a hair

double bessel0(double x) {
    double sum = 1, term = 1;
    for (int k = 1; term > sum * 1e-12; ++k) sum += term *= (x / (2 * k)) * (x / (2 * k));
    return sum;
}

// The weight of an input frame `distance` frames away.
double weight(double distance, double cutoff, double reach) {
    const double inside = distance / reach;
    if (std::abs(inside) >= 1) return 0;
    const double x = std::numbers::pi * cutoff * distance;
    const double sinc = std::abs(x) < 1e-9 ? 1 : std::sin(x) / x;
    return cutoff * sinc * bessel0(KaiserBeta * std::sqrt(1 - inside * inside)) / bessel0(KaiserBeta);
}

struct Places {
    double first, step; // positions of the output frames
    uint32_t frames;
    int taps, phases;
    const float* rows;
};

// For whole runs, at nearly one input frame for each output frame: the weights of a run's middle, and how they change
// from there. Frames lie side by side then, so that this takes half the time of what follows.
VELA_VECTORIZED void filterRuns(Places places, const float* left, const float* right, float* toLeft, float* toRight) {
    constexpr int half = Run / 2;
    const int taps = places.taps;
    const float drift = float((places.step - 1) * places.phases);
    for (uint32_t i = 0; i < places.frames; i += Run) {
        const double middle = places.first + (i + half) * places.step;
        const int frame = int(middle);
        const double phase = (middle - frame) * places.phases;
        const float* row = places.rows + int(phase) * taps;
        const float* next = row + taps;
        const float between = float(phase - int(phase));
        const float* l = left + frame - half - taps / 2 + 1;
        const float* r = right + frame - half - taps / 2 + 1;
        float sumsLeft[Run] = {}, sumsRight[Run] = {}, changesLeft[Run] = {}, changesRight[Run] = {};
        for (int t = 0; t < taps; ++t) {
            const float change = next[t] - row[t], weight = row[t] + between * change;
            for (int k = 0; k < int(Run); ++k) {
                sumsLeft[k] += weight * l[t + k];
                sumsRight[k] += weight * r[t + k];
                changesLeft[k] += change * l[t + k];
                changesRight[k] += change * r[t + k];
            }
        }
        for (int k = 0; k < int(Run); ++k) {
            toLeft[i + k] = sumsLeft[k] + drift * float(k - half) * changesLeft[k];
            toRight[i + k] = sumsRight[k] + drift * float(k - half) * changesRight[k];
        }
    }
}

// The loop over the taps is where the time goes; two channels share the weights.
VELA_VECTORIZED void filterPair(Places places, const float* left, const float* right, float* toLeft, float* toRight) {
    const int taps = places.taps;
    for (uint32_t i = 0; i < places.frames; ++i) {
        const double position = places.first + i * places.step;
        const int frame = int(position);
        const double phase = (position - frame) * places.phases + 1e-6;
        const float* row = places.rows + int(phase) * taps;
        const float* next = row + taps;
        const float between = float(phase - int(phase));
        const float* l = left + frame - taps / 2 + 1;
        const float* r = right + frame - taps / 2 + 1;
        float sumLeft = 0, sumRight = 0;
        if (between < 1e-5f) { // usual: the rates have a common measure, and the phases were made for it
            for (int t = 0; t < taps; ++t) {
                sumLeft += row[t] * l[t];
                sumRight += row[t] * r[t];
            }
        } else {
            for (int t = 0; t < taps; ++t) {
                const float weight = row[t] + between * (next[t] - row[t]);
                sumLeft += weight * l[t];
                sumRight += weight * r[t];
            }
        }
        toLeft[i] = sumLeft;
        toRight[i] = sumRight;
    }
}

} // namespace

std::shared_ptr<const Resampler::Filter> Resampler::filterFor(double inputRate, double outputRate) {
    const double narrowing = std::max(1.0, inputRate / outputRate);
    const int baseTaps = std::min(inputRate, outputRate) < EasyRate ? BaseTaps : BaseTaps / 2;
    const int taps = int(std::ceil(baseTaps * narrowing / 8)) * 8;
    // Positions fall on multiples of gcd / outputRate of a frame.
    const auto in = int64_t(std::llround(inputRate)), out = int64_t(std::llround(outputRate));
    const int64_t places = std::max<int64_t>(1, out / std::max<int64_t>(1, std::gcd(in, out)));
    const int phases = int(places > 2048 ? LeastPhases : (LeastPhases + places - 1) / places * places);

    static std::mutex mutex;
    static std::map<std::tuple<int, int, double>, std::shared_ptr<const Filter>> known; // few rates are in use
    std::lock_guard lock(mutex);
    auto& entry = known[{taps, phases, narrowing}];
    if (entry) return entry;
    auto filter = std::make_shared<Filter>(Filter{taps, phases, std::vector<float>(size_t(phases + 1) * taps)});
    std::vector<double> row(taps);
    for (int phase = 0; phase <= phases; ++phase) {
        for (int t = 0; t < taps; ++t)
            row[t] = weight(t - taps / 2 + 1 - double(phase) / phases, 1 / narrowing, taps / 2.0);
        const double sum = std::accumulate(row.begin(), row.end(), 0.0);
        for (int t = 0; t < taps; ++t) filter->rows[size_t(phase) * taps + t] = float(row[t] / sum);
    }
    return entry = filter;
}

Resampler::Resampler(uint32_t channels, double inputRate, double outputRate, uint32_t maximumFrames)
    : nominal_(inputRate / outputRate),
      filter_(filterFor(inputRate, outputRate)),
      filled_(uint32_t(filter_->taps) / 2),
      position_(filled_) {
    const auto room = size_t(std::ceil(maximumFrames * nominal_ * 2)) + size_t(filter_->taps) * 2 + 8;
    channels_.assign(channels, std::vector<float>(room));
}

Resampler::~Resampler() = default;

uint32_t Resampler::begin(uint32_t frames, double speed) {
    frames_ = frames;
    if (!frames) return wanted_ = 0;
    step_ = nominal_ * std::clamp(speed, 0.5, 2.0);
    if (step_ == 1) step_ += std::clamp((std::round(position_) - position_) / frames, -MostGliding, MostGliding);
    const uint32_t ahead = step_ == 1 ? 0 : uint32_t(filter_->taps) / 2 + 1; // a run may read one more at either end
    const uint32_t end = uint32_t(position_ + (frames - 1) * step_) + ahead + 1;
    return wanted_ = end - std::min(end, filled_);
}

bool Resampler::finish(const AudioBufferList& output, bool isSilent) {
    if (!frames_) return isSilent;
    filled_ += wanted_;
    if (!isSilent) soundEnd_ = filled_;
    const uint32_t behind = uint32_t(filter_->taps) / 2; // what the filter may need of the past
    const bool isHeard = soundEnd_ > uint32_t(position_) - (step_ == 1 ? 0 : behind);
    if (!isHeard)
        AudioBufferListMakeBuffersSilent(output);
    else if (step_ == 1)
        copy(output);
    else
        filter(output);
    position_ += frames_ * step_;
    if (std::abs(position_ - std::round(position_)) < 1e-9) position_ = std::round(position_); // lost by rounding

    const auto done = std::min(filled_, uint32_t(position_) - behind);
    filled_ -= done;
    soundEnd_ -= std::min(soundEnd_, done);
    position_ -= done;
    for (auto& channel : channels_) std::memmove(channel.data(), channel.data() + done, filled_ * sizeof(float));
    return !isHeard;
}

void Resampler::copy(const AudioBufferList& output) const {
    for (uint32_t i = 0; i < output.count; ++i)
        std::memcpy(output[i].data, channels_[i].data() + uint32_t(position_), frames_ * sizeof(float));
}

void Resampler::filter(const AudioBufferList& output) const {
    Places places{position_, step_, frames_, filter_->taps, filter_->phases, filter_->rows.data()};
    // Within a run the phase may move by one row.
    const bool hasRuns = std::abs(step_ - 1) * places.phases * Run <= 1;
    const uint32_t inRuns = hasRuns ? frames_ / Run * Run : 0;
    Places runs = places;
    runs.frames = inRuns;
    places.first += inRuns * step_;
    places.frames -= inRuns;
    for (uint32_t i = 0; i < output.count; i += 2) {
        const uint32_t other = std::min(i + 1, output.count - 1);
        const float *left = channels_[i].data(), *right = channels_[other].data();
        float *toLeft = output[i].samples(), *toRight = output[other].samples();
        filterRuns(runs, left, right, toLeft, toRight);
        filterPair(places, left, right, toLeft + inRuns, toRight + inRuns);
    }
}

} // namespace vela
