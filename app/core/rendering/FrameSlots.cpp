#include "app/core/rendering/FrameSlots.h"

#include "platform/threads/Guard.h"

#include <deque>
#include <mutex>

namespace vela {

struct FrameSlots::State {
    static constexpr size_t slotCount = 2;

    void workOnNext() {
        Block work;
        {
            std::lock_guard lock(mutex);
            work.swap(taken.front());
        }
        runGuarded(work, QStringLiteral("frame slots"));
        std::lock_guard lock(mutex);
        taken.pop_front();
    }

    std::mutex mutex;
    std::deque<Block> taken; // the first is empty while it runs
};

FrameSlots::FrameSlots(std::function<void(Block)> worker)
    : worker_(std::move(worker)), state_(std::make_shared<State>()) {}

bool FrameSlots::offer(Block work) {
    {
        std::lock_guard lock(state_->mutex);
        if (state_->taken.size() == State::slotCount) {
            work.swap(state_->taken.back()); // the dropped frame is freed outside the lock
            return false;
        }
        state_->taken.push_back(std::move(work));
    }
    worker_([state = state_] { state->workOnNext(); });
    return true;
}

} // namespace vela
