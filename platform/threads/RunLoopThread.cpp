#include "platform/threads/RunLoopThread.h"

#include "platform/threads/Guard.h"
#include "platform/threads/OwnedThread.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace vela {

struct RunLoopThread::State {
    explicit State(const QString& name) : name(name) {}

    void run() {
        std::unique_lock lock(mutex);
        for (;;) {
            changed.wait(lock, [this] { return isStopping || !blocks.empty(); });
            if (blocks.empty()) return;
            Block block = std::move(blocks.front());
            blocks.pop_front();
            lock.unlock();
            runGuarded(block, name);
            block = {};
            lock.lock();
        }
    }

    const QString name;
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<Block> blocks;
    bool isStopping = false;
    OwnedThread thread;
};

RunLoopThread::RunLoopThread(const QString& name) : state_(std::make_shared<State>(name)) {
    if (!state_->thread.start(name, [state = state_] { state->run(); })) state_->isStopping = true;
}

RunLoopThread::~RunLoopThread() {
    stop();
}

bool RunLoopThread::post(Block block) {
    std::lock_guard lock(state_->mutex);
    if (state_->isStopping) return false;
    state_->blocks.push_back(std::move(block));
    state_->changed.notify_one();
    return true;
}

void RunLoopThread::stop() {
    {
        std::lock_guard lock(state_->mutex);
        state_->isStopping = true;
        state_->changed.notify_one();
    }
    state_->thread.join();
}

bool RunLoopThread::isCurrent() const {
    return state_->thread.isCurrent();
}

} // namespace vela
