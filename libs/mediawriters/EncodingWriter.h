#pragma once

#include "libs/mediawriters/QueuedWriter.h"

namespace vela {

class AudioEncoder;

// A writer that compresses pictures and sound, and hands them on in coded form.
class EncodingWriter : public QueuedWriter {
public:
    ~EncodingWriter() override;
    bool takesPicturesWithoutAlpha() const override { return true; }

protected:
    explicit EncodingWriter(const QString& name);

    // Whether somebody waits for each picture.
    virtual bool wantsLowDelay() const { return false; }
    virtual Result<std::unique_ptr<VideoEncoder>> makeVideoEncoder(const FormatDescription& format,
                                                                   const VideoEncoderSettings& settings) const;
    // On the queue; see `open` and `close`. The encoders are there, and all they had to give has been written.
    virtual void openOutput(CompletionHandler opened) = 0;
    virtual void write(const SampleBufferRef& coded) = 0;
    virtual void closeOutput(CompletionHandler closed) = 0;

    // What is written, with the encoder's configuration. Null for what is left out.
    std::shared_ptr<const FormatDescription> codedVideoFormat() const;
    std::shared_ptr<const FormatDescription> codedAudioFormat() const;
    // To be called from any thread, while running.
    bool setEncoderBitRate(int64_t bitsPerSecond);
    // Lets pictures wait without anybody noticing: `most`, or as many as fit into the memory.
    void reserveMemory(int64_t bytes, int most);
    void requestKeyFrame() { wantsKeyFrame_ = true; }

private:
    void open(CompletionHandler opened) final;
    void take(const SampleBufferRef& sample) final;
    void close(CompletionHandler closed) final;
    Result<void> makeEncoders();
    bool hasPictures() const { return codedPictures_ > 1; } // a movie writes each one when the next is there
    void beginWithSilence();
    void beginWithStill(const MediaTime& end);
    void pass(const Result<std::vector<SampleBufferRef>>& samples);

    std::unique_ptr<VideoEncoder> videoEncoder_;
    std::unique_ptr<AudioEncoder> audioEncoder_;
    MediaTime lastPicture_;
    PixelBufferRef still_; // the last picture, until the movie has begun
    int codedPictures_ = 0;
    bool hasSound_ = false, isDrained_ = false;
    std::atomic<bool> wantsKeyFrame_{false};
};

} // namespace vela
