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

constexpr int BaseTaps = 80;        // at the lower of both rates
constexpr int LeastPhases = 512;    // between them rows are interpolated
constexpr double KaiserBeta = 10.1; // 100 dB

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
    const int taps = int(std::ceil(BaseTaps * narrowing / 8)) * 8;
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
      filled_(uint32_t(filter_->taps / 2 - 1)),
      position_(filled_) {
    const auto room = size_t(std::ceil(maximumFrames * nominal_ * 2)) + size_t(filter_->taps) * 2 + 8;
    channels_.assign(channels, std::vector<float>(room));
}

Resampler::~Resampler() = default;

uint32_t Resampler::begin(uint32_t frames, double speed) {
    frames_ = frames;
    step_ = nominal_ * std::clamp(speed, 0.5, 2.0);
    copies_ = step_ == 1 && position_ == filled_;
    if (copies_ || !frames) return wanted_ = frames;
    const auto last = uint32_t(position_ + (frames - 1) * step_) + uint32_t(filter_->taps) / 2;
    return wanted_ = last >= filled_ ? last + 1 - filled_ : 0;
}

float* Resampler::input(uint32_t channel) {
    return copies_ ? nullptr : channels_[channel].data() + filled_;
}

void Resampler::finish(const AudioBufferList& output) {
    if (!frames_) return;
    if (copies_) return keepHistory(output);
    filled_ += wanted_;
    const Places places{position_, step_, frames_, filter_->taps, filter_->phases, filter_->rows.data()};
    for (uint32_t i = 0; i < output.count; i += 2) {
        const uint32_t other = std::min(i + 1, output.count - 1);
        filterPair(places, channels_[i].data(), channels_[other].data(), output[i].samples(), output[other].samples());
    }
    position_ += frames_ * step_;
    const auto done = std::min(filled_, uint32_t(position_) - uint32_t(filter_->taps / 2 - 1));
    filled_ -= done;
    position_ -= done;
    for (auto& channel : channels_) std::memmove(channel.data(), channel.data() + done, filled_ * sizeof(float));
}

// Should the speed change, the filter needs what came before.
void Resampler::keepHistory(const AudioBufferList& output) {
    const uint32_t fresh = std::min(frames_, filled_);
    for (uint32_t i = 0; i < output.count; ++i) {
        float* history = channels_[i].data();
        std::memmove(history, history + fresh, (filled_ - fresh) * sizeof(float));
        std::memcpy(history + filled_ - fresh, output[i].samples() + frames_ - fresh, fresh * sizeof(float));
    }
}

} // namespace vela
