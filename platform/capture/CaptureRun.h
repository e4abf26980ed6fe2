#pragma once

#include "platform/capture/Alarm.h"
#include "platform/capture/CaptureReceiver.h"
#include "platform/object/Object.h"
#include "platform/threads/HostClock.h"

namespace vela {

inline constexpr int ScreenRate = 60; // pictures a second, where we set the pace

// What all streams have in common, as their back ends see it: the thread, the tries, and the way to the receiver.
class CaptureRun : public std::enable_shared_from_this<CaptureRun> {
public:
    // Opens, delivers and closes. It returns without an error when it was interrupted.
    using Attempt = std::function<Result<void>(CaptureRun&)>;
    // Makes one attempt after the other on a thread of that name, until the token goes.
    static Token start(const QString& name, CaptureReceiver receiver, Attempt attempt);

    explicit CaptureRun(CaptureReceiver receiver) : receiver_(std::move(receiver)) {}

    // From any thread: ends the attempt, and the next begins at once.
    void interrupt() { alarm_.ring(); }
    // An alarm that rings when the attempt is to end.
    const Alarm& alarm() const { return alarm_; }
    // Waits until the next picture of a steady rate is due; false when interrupted. The first is due at once.
    bool waitForTick(Seconds interval = Seconds(1.0 / ScreenRate));

    // Nothing happens for a null picture.
    void deliver(PixelBufferRef picture, uint64_t time = hostTime(), MediaTime duration = {1, ScreenRate});
    void reportBrokenPicture();
    // Runs the block on the receiver's queue, unless the stream has ended by then.
    void post(Block block);

private:
    void repeat(const Attempt& attempt);
    void report(const Error& error);
    void handOver();

    const CaptureReceiver receiver_;
    Alarm alarm_;
    std::atomic<bool> hasEnded_ = false;
    std::mutex mutex_;
    SampleBufferRef waiting_, dropped_;

    // The stream's thread alone.
    bool hadBrokenPicture_ = false, hasDelivered_ = false;
    QString outage_; // why nothing comes, as it was told last
    Clock::time_point tick_;
};

} // namespace vela
