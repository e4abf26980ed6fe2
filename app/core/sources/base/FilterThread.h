#pragma once

#include "app/core/rendering/FrameSlots.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "platform/object/Value.h"
#include "platform/threads/RunLoopThread.h"

namespace vela {

class HYFilter;

// The thread on which the frames of one source pass its filters. Filters that it has rendered belong to it until they
// leave the chain or it stops.
class FilterThread {
public:
    using Filters = QList<Ref<HYFilter>>;
    // The filtered frame with the times of the original, and the seconds that it took. On the thread.
    using Done = std::function<void(const VideoFrameRef&, double)>;

    explicit FilterThread(const QString& sourceName);
    ~FilterThread();

    // Never waits. False when a frame that was waiting is dropped for this one. The time is that of the compositions.
    bool offer(const VideoFrameRef& frame, double time, const Filters& filters, Done done);
    // Lets go of all other filters, soon.
    void keepOnly(const Filters& filters);
    // Waits for the frame that is being filtered and drops the others. All filters are free afterwards.
    void stop();

private:
    struct State;
    const std::shared_ptr<State> state_; // outlives this object when that ends on its own thread
    RunLoopThread thread_;
    FrameSlots slots_;
};

} // namespace vela
