#pragma once

#include "libs/mediawriters/NMMOWriterStatisticsDictionary.h"
#include "platform/frames/SampleBuffer.h"
#include "platform/media/VideoEncoder.h"
#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

#include <QUrl>

namespace vela {

class NMMOWriter;

// Hears what a writer has to say, on the queue that was given with it.
class NMMOWriterDelegate {
public:
    virtual ~NMMOWriterDelegate() = default;
    // The writer ended by itself, or wants to be finished; or it had finished, and the disk lost what it had taken.
    virtual void writerDidFinishWithError(const Ref<NMMOWriter>&, const Error&) {}
    virtual void writerDidWriteBytes(const Ref<NMMOWriter>&, int64_t /*size of all*/) {}
    // Pictures come faster than they can be taken; and that this is over.
    virtual void writerNeedsLessData(const Ref<NMMOWriter>&) {}
    virtual void writerNeedsMoreData(const Ref<NMMOWriter>&) {}
};

struct AudioEncoderSettings {
    int64_t bitRate = 0; // bit/s, 0: the encoder's choice. Linear PCM has none
};

// Turns sample buffers into a stream, a file or the feed of a device. Outputs make and configure one, an output
// dispatcher feeds it. All settings are made before the start.
class NMMOWriter : public Object {
public:
    using CompletionHandler = std::function<void(const Result<void>&)>; // called once, on any thread

    // Codec and size; none: no pictures.
    void setVideoFormatDescription(std::shared_ptr<const FormatDescription> format) {
        videoFormat_ = std::move(format);
    }
    const std::shared_ptr<const FormatDescription>& videoFormatDescription() const { return videoFormat_; }
    void setVideoEncoderSettings(const VideoEncoderSettings& settings) { videoSettings_ = settings; }
    const VideoEncoderSettings& videoEncoderSettings() const { return videoSettings_; }
    // Codec, rate and channels, for linear PCM the layout; none: no sound.
    void setAudioFormatDescription(std::shared_ptr<const FormatDescription> format) {
        audioFormat_ = std::move(format);
    }
    const std::shared_ptr<const FormatDescription>& audioFormatDescription() const { return audioFormat_; }
    void setAudioEncoderSettings(const AudioEncoderSettings& settings) { audioSettings_ = settings; }
    const AudioEncoderSettings& audioEncoderSettings() const { return audioSettings_; }
    // The record for the receiver: an NMMOMetadata, or what the kind of writer sends.
    void setMetadata(Ref<Object> metadata) { metadata_ = std::move(metadata); }
    const Ref<Object>& metadata() const { return metadata_; }
    // Held weakly. Without a queue it is called where things happen.
    void setDelegate(const Weak<NMMOWriterDelegate>& delegate, const Queue& queue);

    // Returns at once. The handler runs when the writer takes data, or with the reason why it never will.
    virtual void startWithCompletionHandler(CompletionHandler handler) = 0;
    // Returns at once. From any thread, one at a time. Pictures carry time and duration from 0 upwards, sound is PCM.
    virtual void appendSampleBuffer(const SampleBufferRef& sample) = 0;
    // Works off what was appended, closes, then answers. What is appended later is ignored.
    virtual void finishWithCompletionHandler(CompletionHandler handler) = 0;

    // Whether it takes samples: also when it wants to be finished, but not once it has ended by itself.
    virtual bool isRunning() const { return false; }
    virtual PixelFormat requiredPixelFormatType() const { return PixelFormat::BGRA; }
    // Whether BGRX will do as well.
    virtual bool takesPicturesWithoutAlpha() const { return false; }
    virtual QUrl URL() const { return {}; }
    const NMMOWriterStatisticsDictionary& statisticsDictionary() const { return statistics_; }
    double encoderRateFPS() const { return statistics_.encoderOutputFrameRate(); }
    quint64 droppedFramesCount() const;

    // How many pictures wait, beyond those that the writer can hold back while the machine is busy for a moment. At the
    // limit, leave pictures out and tell it here.
    static constexpr int bufferedSampleLimit = 10;
    int bufferedSampleCount() const { return std::max(0, buffered_ - reserve_); }
    void noteDroppedFrame() { statistics_.add(kNMMOStatisticInputDroppedFrames, 1); }

protected:
    void tellDelegate(std::function<void(NMMOWriterDelegate&, const Ref<NMMOWriter>&)> call);
    void setReserve(int pictures) { reserve_ = pictures; } // that may wait without anybody noticing; 0 at first
    void beginBuffering();
    void endBuffering();

    NMMOWriterStatisticsDictionary statistics_;

private:
    std::shared_ptr<const FormatDescription> videoFormat_, audioFormat_;
    VideoEncoderSettings videoSettings_;
    AudioEncoderSettings audioSettings_;
    Ref<Object> metadata_;
    std::mutex delegateMutex_; // guards the next two
    Weak<NMMOWriterDelegate> delegate_;
    Queue delegateQueue_;
    std::atomic<int> buffered_{0}, reserve_{0};
    std::atomic<bool> wantsLess_{false};
};

inline const QString WriterErrorDomain = QStringLiteral("com.nemba.nmmo.writer");
Error writerError(const QString& description);

} // namespace vela
