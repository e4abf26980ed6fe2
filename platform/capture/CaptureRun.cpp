#include "platform/capture/CaptureRun.h"

#include "platform/threads/OwnedThread.h"

namespace vela {

namespace {
constexpr Seconds RetryInterval(2);
}

Token CaptureRun::start(const QString& name, CaptureReceiver receiver, Attempt attempt) {
    auto run = std::make_shared<CaptureRun>(std::move(receiver));
    auto thread = std::make_shared<OwnedThread>();
    if (!thread->start(name, [run, attempt = std::move(attempt)] { run->repeat(attempt); }))
        run->report(captureError(CaptureFault::Failed, QStringLiteral("The system has no thread to spare.")));
    return Token([run, thread] {
        run->hasEnded_ = true;
        run->interrupt();
        thread->join();
    });
}

void CaptureRun::repeat(const Attempt& attempt) {
    for (; !hasEnded_; alarm_.reset()) {
        hasDelivered_ = false;
        const auto result = attempt(*this);
        if (result) continue;
        const bool isFinal = isFault(result.error(), CaptureFault::Refused);
        const QString reason = result.error().localizedDescription();
        if (std::exchange(outage_, reason) != reason || isFinal) report(result.error());
        if (isFinal) return;
        if (!hasDelivered_) alarm_.wait(-1, RetryInterval); // else it mostly works again at once
    }
}

bool CaptureRun::waitForTick(Seconds interval) {
    const auto now = Clock::now();
    tick_ = std::max(tick_ + clockSpan(interval), now); // ticks that were missed are not made up for
    return alarm_.wait(-1, tick_ - now) != Alarm::Rung;
}

void CaptureRun::deliver(PixelBufferRef picture, uint64_t time, MediaTime duration) {
    if (!picture) return;
    outage_.clear();
    hasDelivered_ = true;
    SampleBufferRef sample = SampleBuffer::video(std::move(picture), {duration, MediaTime::fromNanoseconds(time)});
    std::unique_lock lock(mutex_);
    std::swap(waiting_, sample);
    if (sample) return std::swap(dropped_, sample);
    lock.unlock();
    post([this] { handOver(); });
}

void CaptureRun::handOver() {
    std::unique_lock lock(mutex_);
    const auto picture = std::move(waiting_), dropped = std::move(dropped_);
    lock.unlock();
    if (dropped && receiver_.dropped) receiver_.dropped(dropped);
    if (!hasEnded_) receiver_.picture(picture);
}

void CaptureRun::reportBrokenPicture() {
    if (!std::exchange(hadBrokenPicture_, true))
        report(captureError(CaptureFault::BrokenPicture, QStringLiteral("Broken pictures arrive and are left out.")));
}

void CaptureRun::report(const Error& error) {
    if (receiver_.failed) post([this, error] { receiver_.failed(error); });
}

void CaptureRun::post(Block block) {
    receiver_.queue.async([self = shared_from_this(), block = std::move(block)] {
        if (!self->hasEnded_) block();
    });
}

} // namespace vela
