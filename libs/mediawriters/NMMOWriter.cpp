#include "libs/mediawriters/NMMOWriter.h"

namespace vela {

Error writerError(const QString& description) {
    return Error::describing(WriterErrorDomain, -1, description);
}

void NMMOWriter::setDelegate(const Weak<NMMOWriterDelegate>& delegate, const Queue& queue) {
    std::lock_guard lock(delegateMutex_);
    delegate_ = delegate;
    delegateQueue_ = queue;
}

quint64 NMMOWriter::droppedFramesCount() const {
    return statistics_.NSUIntergerForKey(kNMMOStatisticInputDroppedFrames) +
           statistics_.NSUIntergerForKey(kNMMOStatisticEncoderOutputDroppedFrames);
}

void NMMOWriter::tellDelegate(std::function<void(NMMOWriterDelegate&, const Ref<NMMOWriter>&)> call) {
    std::unique_lock lock(delegateMutex_);
    const Queue queue = delegateQueue_;
    auto tell = [delegate = delegate_, self = refOf(this), call = std::move(call)] {
        if (auto listener = delegate.lock()) call(*listener, self);
    };
    lock.unlock();
    if (queue)
        queue.async(std::move(tell));
    else
        tell();
}

void NMMOWriter::beginBuffering() {
    ++buffered_;
    if (bufferedSampleCount() >= bufferedSampleLimit && !wantsLess_.exchange(true))
        tellDelegate([](auto& delegate, auto& writer) { delegate.writerNeedsLessData(writer); });
}

void NMMOWriter::endBuffering() {
    --buffered_;
    if (bufferedSampleCount() <= bufferedSampleLimit / 2 && wantsLess_.exchange(false))
        tellDelegate([](auto& delegate, auto& writer) { delegate.writerNeedsMoreData(writer); });
}

} // namespace vela
