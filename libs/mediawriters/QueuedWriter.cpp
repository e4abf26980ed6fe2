#include "libs/mediawriters/QueuedWriter.h"

namespace vela {

void QueuedWriter::startWithCompletionHandler(CompletionHandler handler) {
    State expected = State::Idle;
    if (!state_.compare_exchange_strong(expected, State::Starting))
        return handler(writerError(QStringLiteral("A writer can be started only once")));
    queue_.async([self = refOf(this), handler = std::move(handler)] {
        self->open([self, handler](const Result<void>& result) {
            State starting = State::Starting;
            const bool isCurrent =
                self->state_.compare_exchange_strong(starting, result ? State::Running : State::Ended);
            if (result && !isCurrent)
                handler(writerError(QStringLiteral("The writer was stopped before it had begun")));
            else
                handler(result);
        });
    });
}

void QueuedWriter::appendSampleBuffer(const SampleBufferRef& sample) {
    if (state_ != State::Running) return;
    const bool isVideo = sample->mediaType() == MediaType::Video;
    if (!(isVideo ? videoFormatDescription() : audioFormatDescription())) return;
    if (!isVideo) return queue_.async([self = refOf(this), sample] { self->take(sample); });

    if (bufferedSampleCount() >= bufferedSampleLimit) return noteDroppedFrame();
    statistics_.addToRate(NMMOWriterStatisticsDictionary::inputFrames, 1);
    beginBuffering();
    queue_.async([self = refOf(this), sample] {
        self->take(sample);
        self->endBuffering();
    });
}

void QueuedWriter::finishWithCompletionHandler(CompletionHandler handler) {
    if (state_.exchange(State::Ended) == State::Idle) return handler({});
    queue_.async([self = refOf(this), handler = std::move(handler)] { self->close(handler); });
}

void QueuedWriter::endWithError(const Error& error) {
    State expected = State::Running;
    if (!state_.compare_exchange_strong(expected, State::Ended)) return;
    tellDelegate([error](auto& delegate, auto& writer) { delegate.writerDidFinishWithError(writer, error); });
}

} // namespace vela
