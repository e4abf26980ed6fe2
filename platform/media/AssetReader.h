#pragma once

#include "platform/media/Asset.h"

#include <atomic>
#include <mutex>
#include <optional>

namespace vela {

class AssetReader;

// The decoded samples of one track, in the order of presentation, stamped with the time in the file. Each output reads
// the file by itself: one that nobody pulls holds up no other and takes no memory.
class AssetReaderOutput {
public:
    virtual ~AssetReaderOutput() = default;
    // Null when the track has ended, failed or been cancelled, and before the start. One caller at a time.
    SampleBufferRef copyNextSampleBuffer();
    // The next buffer for a time: up to ten pictures that others have replaced by then are passed over unconverted.
    SampleBufferRef copyNextSampleBufferForTime(const MediaTime& time);

protected:
    // Opens the file at the start of the range.
    virtual Result<void> start(const TimeRange& range) = 0;
    // The next sample; null at the end of the range or track.
    virtual Result<SampleBufferRef> read(const MediaTime& wanted) = 0;

    std::atomic<bool> isCancelled_{false};

private:
    friend class AssetReader;
    std::mutex reading_;
    AssetReader* reader_ = nullptr; // under `reading_`; null when there is nothing more to read
};

// Decodes tracks of a file from an exact start to an exact end: the first picture is the one shown at the start of the
// range, the first sample of sound the one nearest to it. Make it, add outputs, start, pull. Outputs live as long as
// somebody keeps them, and may be pulled from different threads. It can be started again, over any range: the decoder
// of the pictures is open then, and has its memory.
class AssetReader {
public:
    enum class Status { Unknown, Reading, Completed, Failed, Cancelled };

    explicit AssetReader(AssetRef asset);
    ~AssetReader();
    AssetReader(const AssetReader&) = delete;

    // Before the start; null when the track is not of that kind, or no decoder is there for it. Pictures come in
    // buffers of the track's natural size, not turned; without a format as the `PictureConverter` has it.
    std::shared_ptr<AssetReaderOutput> addVideoOutput(const AssetTrack& track,
                                                      std::optional<PixelFormat> format = PixelFormat::BGRA);
    // Any linear PCM. At most 8192 frames a buffer, without gaps from the start of the range on: where the track has no
    // sound there is silence.
    std::shared_ptr<AssetReaderOutput>
    addAudioOutput(const AssetTrack& track,
                   const AudioStreamDescription& format = AudioStreamDescription::planarFloat(48000, 2));
    // Before each start. Without one, or with an infinite duration, to the end of the file.
    void setTimeRange(const TimeRange& range) { range_ = range; }
    const TimeRange& timeRange() const { return range_; }

    Result<void> startReading();
    // From any thread; returns when no output is reading any more.
    void cancelReading();
    Status status() const { return status_; }
    Error error() const;

private:
    friend class AssetReaderOutput;
    void outputEnded(const Error& error);

    const AssetRef asset_;
    TimeRange range_{MediaTime::zero(), MediaTime::positiveInfinity()};
    std::vector<std::shared_ptr<AssetReaderOutput>> outputs_;
    std::atomic<Status> status_{Status::Unknown};
    std::atomic<int> running_{0}; // outputs that have not ended
    mutable std::mutex mutex_;
    Error error_;
};

} // namespace vela
