#pragma once

#include "platform/threads/Queue.h"

#include <future>

namespace vela {

// Asks what may never answer, such as a disk behind a network, and waits only so long. Safe from any thread.
class TimedQuestions {
public:
    explicit TimedQuestions(const QString& label) : queue_(label) {}

    // The question must own what it uses. While one hangs, the next ones get no answer at once.
    template <typename F> std::optional<std::invoke_result_t<F>> ask(F question, Seconds patience) const {
        if (*isHanging_) return std::nullopt;
        const auto promise = std::make_shared<std::promise<std::invoke_result_t<F>>>();
        auto answer = promise->get_future();
        queue_.async([promise, question = std::move(question), isHanging = isHanging_] {
            promise->set_value(question());
            *isHanging = false;
        });
        if (answer.wait_for(patience) != std::future_status::ready) {
            *isHanging_ = true;
            if (answer.wait_for(Seconds(0)) != std::future_status::ready) return std::nullopt;
            *isHanging_ = false; // it came at the last moment
        }
        return answer.get();
    }

private:
    const Queue queue_;
    const std::shared_ptr<std::atomic<bool>> isHanging_ = std::make_shared<std::atomic<bool>>(false);
};

} // namespace vela
