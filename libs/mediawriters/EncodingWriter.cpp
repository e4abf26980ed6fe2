#include "libs/mediawriters/EncodingWriter.h"

#include "platform/media/AudioEncoder.h"
#include "platform/object/Try.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

const MediaTime longestWait(5, 1); // of one track for the other

} // namespace

EncodingWriter::EncodingWriter(const QString& name) : QueuedWriter(name + QStringLiteral(".encoder")) {}
EncodingWriter::~EncodingWriter() = default;

std::shared_ptr<const FormatDescription> EncodingWriter::codedVideoFormat() const {
    return videoEncoder_ ? videoEncoder_->format() : nullptr;
}

std::shared_ptr<const FormatDescription> EncodingWriter::codedAudioFormat() const {
    return audioEncoder_ ? audioEncoder_->format() : nullptr;
}

bool EncodingWriter::setEncoderBitRate(int64_t bitsPerSecond) {
    return videoEncoder_ && videoEncoder_->setAverageBitRate(bitsPerSecond);
}

void EncodingWriter::reserveMemory(int64_t bytes, int most) {
    const auto& format = videoFormatDescription();
    if (!format) return;
    const int64_t ofPicture = 4 * format->dimensions.width() * int64_t(format->dimensions.height());
    setReserve(int(std::min<int64_t>(most, bytes / ofPicture)));
}

void EncodingWriter::open(CompletionHandler opened) {
    if (auto made = makeEncoders(); !made) return opened(made);
    openOutput(std::move(opened));
}

Result<std::unique_ptr<VideoEncoder>> EncodingWriter::makeVideoEncoder(const FormatDescription& format,
                                                                       const VideoEncoderSettings& settings) const {
    return VideoEncoder::create(format.subtype, format.dimensions, settings);
}

Result<void> EncodingWriter::makeEncoders() {
    if (!videoFormatDescription() && !audioFormatDescription())
        return writerError(QStringLiteral("There is neither picture nor sound to write"));
    if (const auto& format = videoFormatDescription()) {
        VideoEncoderSettings settings = videoEncoderSettings();
        settings.lowDelay |= wantsLowDelay();
        TRY(videoEncoder_, makeVideoEncoder(*format, settings));
        statistics_.set(NMMOWriterStatisticsDictionary::hardwareAccelerated, videoEncoder_->isHardwareAccelerated());
    }
    if (const auto& format = audioFormatDescription()) {
        TRY(audioEncoder_, AudioEncoder::create(format->audio, audioEncoderSettings().bitRate));
    }
    return {};
}

void EncodingWriter::take(const SampleBufferRef& sample) {
    if (sample->mediaType() == MediaType::Audio) {
        hasSound_ = true;
        const MediaTime time = sample->presentationTime();
        if (videoEncoder_ && !hasPictures() && time > longestWait) beginWithStill(time - MediaTime(1, 1));
        return pass(audioEncoder_->encode(sample));
    }
    // A picture that comes twice or too late has no place any more. Codecs and containers count in ticks, some of 1 ms.
    const MediaTime time = sample->presentationTime();
    if (!time.isNumeric() || (lastPicture_.isValid() && time < lastPicture_ + MediaTime(1, 1000)))
        return noteDroppedFrame();
    lastPicture_ = time;
    still_ = hasPictures() ? nullptr : sample->image;
    if (audioEncoder_ && !hasSound_ && time > longestWait) beginWithSilence();
    pass(videoEncoder_->encode(sample, wantsKeyFrame_.exchange(false)));
    statistics_.set(NMMOWriterStatisticsDictionary::hardwareAccelerated, videoEncoder_->isHardwareAccelerated());
}

// A movie keeps all in memory until each track has begun. When sound comes, its encoder fills the gap.
void EncodingWriter::beginWithSilence() {
    const AudioStreamDescription& audio = audioFormatDescription()->audio;
    const auto format = AudioStreamDescription::planarFloat(audio.sampleRate, int(audio.channelsPerFrame));
    const int frames = int(audio.sampleRate / 10);
    const QByteArray silence(qsizetype(frames) * audio.channelsPerFrame * qsizetype(sizeof(float)), 0);
    take(SampleBuffer::audio(format, frames, silence, MediaTime::zero()));
}

// Makes up for pictures that stay away: the last one, or black, is repeated until the encoder gives some out.
void EncodingWriter::beginWithStill(const MediaTime& end) {
    auto still = std::exchange(still_, nullptr);
    if (!still) {
        auto black = PixelBuffer::create(videoFormatDescription()->dimensions);
        if (!black) return;
        std::fill_n(black->bytes(), size_t(black->bytesPerRow()) * size_t(black->height()), uint8_t(0));
        still = black;
    }
    const MediaTime frame(1, 30);
    MediaTime time = lastPicture_.isValid() ? lastPicture_ + frame : MediaTime::zero();
    for (; !hasPictures() && time < end; time = time + frame) take(SampleBuffer::video(still, {frame, time}));
}

void EncodingWriter::pass(const Result<std::vector<SampleBufferRef>>& samples) {
    if (!samples) return endWithError(samples.error());
    for (const SampleBufferRef& sample : *samples) {
        statistics_.addToRate(kNMMOStatisticEncoderOutputBytesPerSeconds, double(sample->data.size()));
        if (sample->mediaType() == MediaType::Video) {
            statistics_.addToRate(NMMOWriterStatisticsDictionary::encodedFrames, 1);
            ++codedPictures_;
        }
        write(sample);
    }
}

void EncodingWriter::close(CompletionHandler closed) {
    if (!std::exchange(isDrained_, true)) {
        if (videoEncoder_) pass(videoEncoder_->finish());
        if (audioEncoder_) pass(audioEncoder_->finish());
        if (const quint64 count = droppedFramesCount(); count > 0)
            velaLog(LogRecording, 2,
                    QStringLiteral("%1 pictures were left out: this computer was too slow for the encoder or its disk")
                        .arg(count));
    }
    closeOutput(std::move(closed));
}

} // namespace vela
