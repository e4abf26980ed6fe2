#include "libs/ndi/NDISendSource.h"

#include "libs/ndi/NDIFrames.h"
#include "libs/ndi/NDIReceiveSource.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

#include <QSysInfo>
#include <map>
#include <thread>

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

// On which all senders are made and go, so that a name is free again for the next.
const Queue& makingQueue() {
    static const auto& queue = *new Queue(QStringLiteral("com.nemba.NDI.senders"));
    return queue;
}

// In 100 ns since 1970, as other senders count.
int64_t timeOfDay() {
    return std::chrono::duration_cast<std::chrono::nanoseconds>(std::chrono::system_clock::now().time_since_epoch())
               .count() /
           100;
}

// Whether another computer of this one's name sends under that name in these groups. Of two such sources only one would
// be found. The first look at them takes a second.
bool isTakenElsewhere(const QString& name, const QString& groups, NDIRuntime& runtime) {
    requireCurrent(makingQueue());
    static auto& finders = *new std::map<QString, std::unique_ptr<NDIRuntime::Finder>>;
    const auto [found, isNew] = finders.try_emplace(groups);
    auto& finder = found->second;
    if (isNew) {
        finder = runtime.makeFinder(false, groups, {});
        std::this_thread::sleep_for(Seconds(1.2));
    }
    if (!finder) return false;
    const QString whole = QStringLiteral("%1 (%2)").arg(QSysInfo::machineHostName(), name);
    return std::ranges::any_of(finder->currentSources(), [&](const NDISourceRecord& source) {
        return source.name.compare(whole, Qt::CaseInsensitive) == 0;
    });
}

} // namespace

Ref<NDISendSource> NDISendSource::create(const QString& name, const QStringList& groups,
                                         const Weak<NDISendSourceDelegate>& delegate) {
    if (!NDIRuntime::shared()) return nullptr;
    const auto source =
        make<NDISendSource>(name.isNull() ? QStringLiteral("Unnamed") : name, groups.join(','), delegate);
    source->whenMade([](bool) {});
    return source;
}

NDISendSource::NDISendSource(const QString& name, const QString& groups, const Weak<NDISendSourceDelegate>& delegate)
    : NDISource(name), groups_(groups), delegate_(delegate), sourceName_(name) {}

NDISendSource::~NDISendSource() {
    destroy();
}

// The runtime refuses a name that another program of this machine has.
void NDISendSource::makeSender() {
    constexpr int mostNumbers = 9;
    std::unique_lock lock(senderMutex_);
    const bool isWanted = !isDestroyed_ && !sender_;
    lock.unlock();
    const auto runtime = isWanted ? NDIRuntime::shared() : nullptr;
    std::shared_ptr<NDIRuntime::Sender> made;
    QString used = name();
    for (int number = 1; runtime && !made && number <= mostNumbers; ++number) {
        if (number > 1) used = QStringLiteral("%1 %2").arg(name()).arg(number);
        if (!isTakenElsewhere(used, groups_, *runtime)) made = runtime->makeSender(used, groups_);
    }
    if (!made) return;
    publish(*made);
    lock.lock();
    sourceName_ = used;
    if (failsafe_) made->setFailover(failsafe_->source());
    if (!isDestroyed_) sender_ = made;
}

void NDISendSource::whenMade(std::function<void(bool)> handler) {
    makingQueue().async([self = refOf(this), handler = std::move(handler)] {
        self->makeSender();
        handler(self->sender() != nullptr);
    });
}

QString NDISendSource::sourceName() const {
    std::lock_guard lock(senderMutex_);
    return sourceName_;
}

std::shared_ptr<NDIRuntime::Sender> NDISendSource::sender() const {
    std::lock_guard lock(senderMutex_);
    return sender_;
}

// A send holds the runtime's sender for as long as it needs it.
void NDISendSource::destroy() {
    std::lock_guard lock(senderMutex_);
    isDestroyed_ = true;
    if (!sender_) return;
    makingQueue().async([sender = std::exchange(sender_, nullptr)]() mutable {
        while (sender.use_count() > 1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        sender.reset();
    });
}

void NDISendSource::sendSampleBuffer(const SampleBufferRef& buffer) {
    const auto sender = this->sender();
    if (!sender) return;
    poll(*sender);
    if (sender->connectionCount() < 1) return;

    if (buffer->mediaType() == MediaType::Video) {
        auto frame = ndiVideoFrameOf(*buffer);
        if (!frame) return;
        frame->timecode = timecodeOf(*buffer);
        sender->send(*frame);
    } else if (buffer->mediaType() == MediaType::Audio) {
        auto frame = ndiAudioFrameOf(*buffer);
        if (!frame) return logMessage(QStringLiteral("Error: Unsupported format!"));
        frame->timecode = timecodeOf(*buffer);
        sender->send(*frame);
    }
}

// Each run of an output begins at 0 anew, so the origin is taken again when the times have leapt.
int64_t NDISendSource::timecodeOf(const SampleBuffer& buffer) {
    constexpr int64_t leap = NDITimescale;
    const int64_t now = timeOfDay(),
                  time = buffer.presentationTime().scaledTo(NDITimescale, TimeRounding::TowardNegativeInfinity).value;
    std::lock_guard lock(senderMutex_);
    if (!origin_ || std::abs(*origin_ + time - now) > leap) origin_ = now - time;
    return *origin_ + time;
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
    failsafe_ = source;
    if (sender_) sender_->setFailover(source ? std::optional(source->source()) : std::nullopt);
}

void NDISendSource::handleIncomingMetadata(const QVariantMap& element) {
    NDIMetadata said;
    said.updateWithDictionary(element);
    if (const auto delegate = delegate_.lock())
        delegate->sourceReceivedReceiverMetadata(*this, said.displayRepresentation());
}

void NDISendSource::metadataWasUpdated() {
    if (const auto sender = this->sender()) publish(*sender);
}

void NDISendSource::publish(NDIRuntime::Sender& sender) const {
    if (const auto own = metadata())
        sender.setConnectionMetadata({{own->productMetadataXML().toUtf8()},
                                      {own->formatMetadataXML().toUtf8()},
                                      {own->webControlXML().toUtf8()}});
}

} // namespace vela
