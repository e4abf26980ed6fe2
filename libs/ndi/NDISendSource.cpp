#include "libs/ndi/NDISendSource.h"

#include "libs/ndi/NDIFrames.h"
#include "libs/ndi/NDIReceiveSource.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

SampleBufferRef pieceOf(const SampleBuffer& sound, int first, int count) {
    const AudioStreamDescription& format = sound.format->audio;
    const qsizetype planes = format.isPlanar() ? format.channelsPerFrame : 1, frameSize = format.bytesPerFrame;
    QByteArray bytes;
    for (qsizetype plane = 0; plane < planes; ++plane)
        bytes += sound.data.mid((plane * sound.sampleCount + first) * frameSize, count * frameSize);
    return SampleBuffer::audio(format, count, bytes,
                               sound.presentationTime() + MediaTime(first, int32_t(format.sampleRate)));
}

} // namespace

Ref<NDISendSource> NDISendSource::create(const QString& name, const QStringList& groups,
                                         const Weak<NDISendSourceDelegate>& delegate) {
    const QString given = name.isNull() ? QStringLiteral("Unnamed") : name;
    const auto runtime = NDIRuntime::shared();
    auto sender = runtime ? runtime->makeSender(given, groups.join(',')) : nullptr;
    return sender ? make<NDISendSource>(given, std::move(sender), delegate) : nullptr;
}

NDISendSource::NDISendSource(const QString& name, std::shared_ptr<NDIRuntime::Sender> sender,
                             const Weak<NDISendSourceDelegate>& delegate)
    : NDISource(name), delegate_(delegate), sender_(std::move(sender)) {}

std::shared_ptr<NDIRuntime::Sender> NDISendSource::sender() const {
    std::lock_guard lock(senderMutex_);
    return sender_;
}

// A send holds the runtime's sender for as long as it needs it.
void NDISendSource::destroy() {
    std::lock_guard lock(senderMutex_);
    sender_.reset();
}

void NDISendSource::sendSampleBuffer(const SampleBufferRef& buffer) {
    const auto sender = this->sender();
    if (!sender) return;
    poll(*sender);
    if (sender->connectionCount() < 1) return;

    if (buffer->mediaType() == MediaType::Video) {
        auto frame = ndiVideoFrameOf(*buffer);
        if (!frame) return;
        frame->timecode = timecodeOf(*buffer, initialVideoTimestamp_);
        sender->send(*frame);
    } else if (buffer->mediaType() == MediaType::Audio) {
        auto frame = ndiAudioFrameOf(*buffer);
        if (!frame) return logMessage(QStringLiteral("Error: Unsupported format!"));
        frame->timecode = timecodeOf(*buffer, initialAudioTimestamp_);
        sender->send(*frame);
    }
}

int64_t NDISendSource::timecodeOf(const SampleBuffer& buffer, std::optional<MediaTime>& initial) {
    std::lock_guard lock(senderMutex_);
    if (!initial) initial = buffer.presentationTime();
    return (buffer.presentationTime() - *initial).scaledTo(NDITimescale, TimeRounding::TowardNegativeInfinity).value;
}

void NDISendSource::poll(NDIRuntime::Sender& sender) {
    const auto delegate = delegate_.lock();
    std::lock_guard lock(pollMutex_);
    if (const auto tally = sender.changedTally()) {
        tallyState_ = *tally;
        if (delegate) delegate->sourceIsOnPreview(*this, tally->onPreview, tally->onProgram);
    }
    if (const auto count = unsigned(std::max(0, sender.connectionCount())); connections_.exchange(count) != count)
        if (delegate) delegate->sourceUpdatedConnections(*this, count);
    if (const auto frame = sender.capture()) processMetadataFrame(*frame);
}

void NDISendSource::splitAndSendAudioBuffer(const SampleBufferRef& buffer, const Queue& splitQueue,
                                            const Queue& sendQueue, int maxSplitBufferSize) {
    if (!buffer->format || buffer->mediaType() != MediaType::Audio)
        return logMessage(QStringLiteral("Audio buffers allowed only!"));
    const auto self = refOf(this);
    if (buffer->sampleCount <= maxSplitBufferSize)
        return sendQueue.async([self, buffer] { self->sendSampleBuffer(buffer); });

    splitQueue.async([self, buffer, sendQueue, maxSplitBufferSize] {
        const int total = buffer->sampleCount, rate = int(buffer->format->audio.sampleRate);
        int size = total / 2;
        while (size > std::max(1, maxSplitBufferSize)) size /= 2;
        for (int first = 0; first < total; first += size) {
            const auto piece = size > 0 && rate > 0 ? pieceOf(*buffer, first, std::min(size, total - first)) : nullptr;
            if (!piece) return logMessage(QStringLiteral("ERROR sending audio via NDI: -50"));
            const std::chrono::milliseconds step(int64_t(size) * 1000 / rate);
            sendQueue.after(first / size * step, [self, piece] { self->sendSampleBuffer(piece); });
        }
    });
}

Ref<NDIReceiveSource> NDISendSource::failsafe() const {
    std::lock_guard lock(senderMutex_);
    return failsafe_;
}

void NDISendSource::setFailsafe(const Ref<NDIReceiveSource>& source) {
    std::lock_guard lock(senderMutex_);
    if (!sender_) return;
    failsafe_ = source;
    sender_->setFailover(source ? std::optional(source->source()) : std::nullopt);
}

void NDISendSource::handleIncomingMetadata(const QVariantMap& element) {
    NDIMetadata said;
    said.updateWithDictionary(element);
    if (const auto delegate = delegate_.lock())
        delegate->sourceReceivedReceiverMetadata(*this, said.displayRepresentation());
}

void NDISendSource::metadataWasUpdated() {
    const NDIMetadata own = *metadata();
    if (const auto sender = this->sender())
        sender->setConnectionMetadata(
            {{own.productMetadataXML().toUtf8()}, {own.formatMetadataXML().toUtf8()}, {own.webControlXML().toUtf8()}});
}

} // namespace vela
