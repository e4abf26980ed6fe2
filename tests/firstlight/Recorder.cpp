#include "Recorder.h"

#include <future>
#include <gtest/gtest.h>

namespace vela::testing {

namespace {

// Calls something that answers later, and waits for the answer.
void expectSuccess(const std::function<void(NMMOWriter::CompletionHandler)>& call) {
    const auto answer = std::make_shared<std::promise<QString>>();
    call([answer](const Result<void>& result) {
        answer->set_value(result ? QString() : result.error().localizedDescription());
    });
    EXPECT_EQ(answer->get_future().get().toStdString(), "");
}

std::shared_ptr<const FormatDescription> h264(QSize size) {
    auto format = std::make_shared<FormatDescription>();
    format->subtype = fourCharCode("avc1");
    format->dimensions = size;
    return format;
}

std::shared_ptr<const FormatDescription> aac(double sampleRate) {
    auto format = std::make_shared<FormatDescription>();
    format->mediaType = MediaType::Audio;
    format->subtype = fourCharCode("aac ");
    format->audio = {sampleRate, format->subtype, 0, 0, 0, 0, 2};
    return format;
}

} // namespace

Recorder::Recorder(const QString& path, QSize size, int rate, const Ref<HYAudioGraph>& engine)
    : rate_(rate),
      engine_(engine),
      writer_(*NMMOAVFoundationURLWriter::create(Granted<QUrl>::ofProgram(QUrl::fromLocalFile(path)))) {
    VideoEncoderSettings settings;
    settings.averageBitRate = 4'000'000;
    settings.expectedFrameRate = rate;
    writer_->setVideoFormatDescription(h264(size));
    writer_->setVideoEncoderSettings(settings);
    writer_->setAudioFormatDescription(aac(engine->sampleRate()));
    expectSuccess([this](auto handler) { writer_->startWithCompletionHandler(handler); });
    engine->startRecording();
}

void Recorder::take(int64_t slot, const PixelBufferRef& picture) {
    queue_.async([this, slot, picture] { write(slot, picture); });
}

void Recorder::write(int64_t slot, const PixelBufferRef& picture) {
    // A busy test machine may encode late, but nothing is left out for that.
    while (writer_->bufferedSampleCount() >= NMMOWriter::bufferedSampleLimit)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    const MediaTime duration(1, rate_), time(slot, rate_);
    writer_->appendSampleBuffer(SampleBuffer::video(picture, {duration, time, time}));
    writer_->appendSampleBuffer(sound(slot));
}

SampleBufferRef Recorder::sound(int64_t slot) const {
    const auto format = engine_->internalStreamBasicDescription();
    const auto frames = uint32_t(format.sampleRate) / uint32_t(rate_);
    const auto list = makeAudioBufferList(2, frames);
    const int32_t result = engine_->fillAudioBufferList(*list, &format, engine_->masterMixID(), start_,
                                                        uint64_t(slot) * frames, frames, 1);
    EXPECT_EQ(result, MixFetchOk) << "picture " << slot;
    QByteArray bytes;
    for (const auto& buffer : *list) bytes.append(static_cast<const char*>(buffer.data), frames * sizeof(float));
    return SampleBuffer::audio(format, int(frames), bytes, MediaTime(slot, rate_));
}

void Recorder::finish() {
    queue_.sync([] {});
    expectSuccess([this](auto handler) { writer_->finishWithCompletionHandler(handler); });
    EXPECT_EQ(writer_->droppedFramesCount(), 0u);
    engine_->stopRecording();
}

} // namespace vela::testing
