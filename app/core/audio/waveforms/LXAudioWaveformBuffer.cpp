#include "app/core/audio/waveforms/LXAudioWaveformBuffer.h"

#include "platform/data/FileLooks.h"
#include "platform/media/AssetReader.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace vela {

namespace {

// Gathers the peaks of 16-bit samples between the boundaries of the steps. The first value is always 0.
class Peaks {
public:
    explicit Peaks(double step) : step_(step) {}

    void add(const int16_t* samples, int count) {
        for (int i = 0; i < count; ++i, ++frame_) {
            if (frame_ >= boundary_) {
                values.append(char(peak_));
                peak_ = 0;
                boundary_ = int64_t(double(values.size() + 1) * step_);
            }
            const int8_t high = int8_t(samples[i] >> 8);
            peak_ = std::max(peak_, samples[i] < 0 ? int8_t(-high) : high);
        }
    }

    QByteArray values;

private:
    const double step_;
    int64_t frame_ = 0, boundary_ = 0;
    int8_t peak_ = 0;
};

uint64_t rounded(double value) {
    return uint64_t(value + 0.5);
}

// Each value times what brings the level of the window behind it to a half of full scale.
QByteArray evenedOut(const QByteArray& values, qsizetype window, double maximum) {
    QByteArray result = values;
    double squares = 0, factor = 1;
    auto square = [&](qsizetype i) { return double(values[i]) * values[i]; };
    for (qsizetype i = 0; i < window; ++i) squares += square(i);
    for (qsizetype i = 0; i < values.size(); ++i) {
        if (i + window <= values.size()) {
            factor = squares > 0 ? 64 / std::sqrt(squares / double(window)) : 1;
            if (maximum > 0) factor = std::min(factor, maximum);
            squares -= square(i);
            if (i + window < values.size()) squares += square(i + window);
        }
        result[i] = char(std::clamp(values[i] * factor + 0.5, -128.0, 127.0));
    }
    return result;
}

} // namespace

struct LXAudioWaveformBuffer::Load {
    double valuesPerSecond;
    LXTimeRange range;
    uint64_t total, first, count;
    uint64_t number;
    std::shared_ptr<const std::atomic<uint64_t>> newest;
    AssetRef asset;

    bool isOvertaken() const { return *newest != number; }
    QByteArray read() const;
};

QByteArray LXAudioWaveformBuffer::Load::read() const {
    const AssetTrack* track = asset ? asset->firstTrack(MediaType::Audio) : nullptr;
    if (!track) return {};
    const double rate = track->format->audio.sampleRate;
    AssetReader reader(asset);
    reader.setTimeRange(
        {MediaTime::fromSeconds(range.start, int32_t(rate)), MediaTime::fromSeconds(range.duration, int32_t(rate))});
    auto output = reader.addAudioOutput(*track, AudioStreamDescription::interleaved(rate, 1, 16));
    if (!output || !reader.startReading()) return {};
    Peaks peaks(rate / valuesPerSecond);
    while (!isOvertaken()) {
        auto sound = output->copyNextSampleBuffer();
        if (!sound) break;
        peaks.add(reinterpret_cast<const int16_t*>(sound->data.constData()), sound->sampleCount);
    }
    return peaks.values;
}

Ref<LXAudioWaveformBuffer> LXAudioWaveformBuffer::initBugFixedWaveformBufferWithURL(const QUrl& url) {
    return url.isEmpty() ? nullptr : make<LXAudioWaveformBuffer>(url);
}

LXAudioWaveformBuffer::LXAudioWaveformBuffer(const QUrl& url)
    : url_(url),
      internalQueue_(QStringLiteral("com.nemba.velacast.LXAudioWaveformBuffer")),
      loadSessionCounter_(std::make_shared<std::atomic<uint64_t>>(0)) {
    const QString path = url.toLocalFile();
    const auto open = [path] { return Asset::open(path).valueOr(nullptr); };
    asset_ = lookAtFile(path, briefPatience, open).value_or(nullptr);
    if (!asset_) return;
    const AssetTrack* track = asset_->firstTrack(MediaType::Audio);
    const MediaTime end = track ? track->timeRange.end() : asset_->duration();
    if (end.isNumeric()) duration_ = end.seconds();
}

void LXAudioWaveformBuffer::loadWaveformWithSampleRate(double valuesPerSecond, const LXTimeRange& range) {
    if (!(valuesPerSecond > 0) || !(range.start >= 0) || !(range.duration > 0) || !std::isfinite(valuesPerSecond))
        return;
    const Load load{valuesPerSecond,
                    range,
                    rounded(duration_ * valuesPerSecond),
                    rounded(range.start * valuesPerSecond),
                    rounded(range.duration * valuesPerSecond),
                    ++*loadSessionCounter_,
                    loadSessionCounter_,
                    asset_};
    Weak<LXAudioWaveformBuffer> weak = std::static_pointer_cast<LXAudioWaveformBuffer>(shared_from_this());
    internalQueue_.async([load, weak] {
        if (load.isOvertaken()) return;
        const QByteArray values = load.read();
        Queue::main().async([load, values, weak] {
            auto buffer = weak.lock();
            if (buffer && !load.isOvertaken()) buffer->deliver(load, values);
        });
    });
}

void LXAudioWaveformBuffer::deliver(const Load& load, const QByteArray& values) {
    if (load.total != totalBufferLength_ || sampleData_.isEmpty()) {
        sampleData_ = QByteArray(qsizetype(load.total), 0);
        totalBufferLength_ = load.total;
        sampleRate_ = load.valuesPerSecond;
    }
    const qsizetype first = qsizetype(load.first);
    if (sampleData_.size() < first + values.size()) sampleData_.resize(first + values.size(), 0);
    std::memcpy(sampleData_.data() + first, values.constData(), size_t(values.size()));
    if (auto delegate = delegate_.lock())
        delegate->didLoadAudioWaveformBuffer(*this, sampleRate_, load.range, load.first, load.count);
}

void LXAudioWaveformBuffer::enhanceWaveformWithInterval(double interval, double maximumAmplification) {
    if (auto delegate = delegate_.lock()) delegate->willEnhanceAudioWaveformBuffer(*this);
    const qsizetype window = qsizetype(std::min(double(sampleData_.size()), std::max(0.0, interval * sampleRate_)));
    Weak<LXAudioWaveformBuffer> weak = std::static_pointer_cast<LXAudioWaveformBuffer>(shared_from_this());
    Queue::global(Queue::Quality::Background).async([values = sampleData_, window, maximumAmplification, weak] {
        const QByteArray result = window > 0 ? evenedOut(values, window, maximumAmplification) : values;
        Queue::main().async([values, result, weak] {
            auto buffer = weak.lock();
            if (!buffer) return;
            // What was loaded meanwhile stays.
            if (buffer->sampleData_ == values) buffer->sampleData_ = result;
            if (auto delegate = buffer->delegate_.lock()) delegate->didEnhanceAudioWaveformBuffer(*buffer);
        });
    });
}

} // namespace vela
