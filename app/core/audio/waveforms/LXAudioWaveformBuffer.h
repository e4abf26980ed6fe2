#pragma once

#include "platform/media/Asset.h"
#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

#include <QUrl>

namespace vela {

class LXAudioWaveformBuffer;

struct LXTimeRange {
    double start = 0, duration = 0; // seconds
};

// Hears of an overview on the main thread.
class LXAudioWaveformBufferDelegate {
public:
    virtual ~LXAudioWaveformBufferDelegate() = default;
    // `first` and `count` name the values that the range took.
    virtual void didLoadAudioWaveformBuffer(LXAudioWaveformBuffer& /*buffer*/, double /*sampleRate*/,
                                            const LXTimeRange& /*range*/, uint64_t /*first*/, uint64_t /*count*/) {}
    virtual void willEnhanceAudioWaveformBuffer(LXAudioWaveformBuffer& /*buffer*/) {}
    virtual void didEnhanceAudioWaveformBuffer(LXAudioWaveformBuffer& /*buffer*/) {}
};

// The overview of a file's sound that a view draws: one peak from 0 to 127 for each step of time. Loads in the
// background; a new load takes the place of the running one. Its values change on the main thread.
class LXAudioWaveformBuffer : public Object {
public:
    // Null without a URL.
    static Ref<LXAudioWaveformBuffer> initBugFixedWaveformBufferWithURL(const QUrl& url);
    explicit LXAudioWaveformBuffer(const QUrl& url);

    const QUrl& url() const { return url_; }
    void setDelegate(std::weak_ptr<LXAudioWaveformBufferDelegate> delegate) { delegate_ = std::move(delegate); }

    double duration() const { return duration_; }     // of the sound, in seconds
    double sampleRate() const { return sampleRate_; } // values per second; 0 before a load
    const QByteArray& sampleData() const { return sampleData_; }

    // Does nothing without a rate and a range. Values outside of the range stay, unless the rate changes their number.
    void loadWaveformWithSampleRate(double valuesPerSecond, const LXTimeRange& range);
    // Makes quiet passages as high as loud ones: evens out the level over windows of `interval` seconds. No value grows
    // by more than `maximumAmplification`, unless that is 0.
    void enhanceWaveformWithInterval(double interval, double maximumAmplification); // only tests call it

private:
    struct Load;
    void deliver(const Load& load, const QByteArray& values);

    const QUrl url_;
    AssetRef asset_;
    double duration_ = 0, sampleRate_ = 0;
    QByteArray sampleData_;
    uint64_t totalBufferLength_ = 0;
    std::weak_ptr<LXAudioWaveformBufferDelegate> delegate_;
    const Queue internalQueue_;
    const std::shared_ptr<std::atomic<uint64_t>> loadSessionCounter_;
};

} // namespace vela
