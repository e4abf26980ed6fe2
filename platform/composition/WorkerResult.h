#pragma once

#include "platform/composition/Port.h"
#include "platform/object/Result.h"

#include <mutex>

namespace vela {

// What a patch's worker hands to the patch's next execution. A worker may outlive its patch, so both hold this by
// std::shared_ptr. Safe from any thread, and nobody waits.
template <typename T> class WorkerResult {
public:
    // Begins a request and answers its number. Answers to earlier ones are dropped from now on.
    int begin() {
        std::lock_guard lock(mutex_);
        answer_.reset();
        return ++request_;
    }
    // Whatever comes is dropped.
    void cancel() { begin(); }
    // False when nobody waits for that request any more.
    bool isCurrent(int request) const {
        std::lock_guard lock(mutex_);
        return request == request_;
    }
    void finish(int request, Result<T> answer) {
        std::lock_guard lock(mutex_);
        if (request == request_) answer_.emplace(std::move(answer));
    }

    // Once in each execution: the answer that came since the last one. `doneSignal` is on for the one execution that
    // gets a value, and off after it.
    std::optional<Result<T>> collect(Output<bool>& doneSignal) {
        std::unique_lock lock(mutex_);
        std::optional<Result<T>> answer = std::exchange(answer_, std::nullopt);
        lock.unlock();
        doneSignal = answer && *answer;
        return answer;
    }

private:
    mutable std::mutex mutex_;
    int request_ = 0;
    std::optional<Result<T>> answer_;
};

} // namespace vela
