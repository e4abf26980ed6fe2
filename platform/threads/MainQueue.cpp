#include "platform/threads/Guard.h"
#include "platform/threads/Locks.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/MainTurn.h"
#include "platform/threads/QueueCore.h"

#include <QCoreApplication>
#include <QEvent>
#include <QThread>
#include <deque>
#include <mutex>

namespace vela {

namespace {

// Blocks wait here and an event in the main event loop fetches them, so that they run in every loop that is nested in
// another's block, too. Before there is an application they only wait.
class MainQueue : public Queue::Core {
public:
    MainQueue() : Core("main") {}

    void async(Block&& block) override {
        std::unique_lock lock(mutex_);
        blocks_.push_back(std::move(block));
        wake(lock);
    }

    void sync(const Block& block) override {
        std::exception_ptr error;
        Semaphore done;
        async([&, waiting = QueueScope::current()] {
            try {
                QueueScope scope(this, waiting);
                block();
            } catch (...) {
                error = std::current_exception();
            }
            done.give();
        });
        done.take();
        if (error) std::rethrow_exception(error);
    }

    bool isCurrent() const override { return isMainThread(); }

    // The application is there; it may not be the first one.
    void attach() {
        std::unique_lock lock(mutex_);
        if (!receiver_) {
            receiver_ = new Receiver(*this);
            receiver_->moveToThread(QCoreApplication::instance()->thread());
        }
        isWoken_ = false; // its event went with the application before
        if (!blocks_.empty()) wake(lock);
    }

private:
    struct Receiver : QObject {
        explicit Receiver(MainQueue& queue) : queue(queue) {}
        void customEvent(QEvent*) override { queue.runWaiting(); }
        MainQueue& queue;
    };

    // Lets go of the lock, as posting an event waits for the toolkit's own.
    void wake(std::unique_lock<std::mutex>& lock) {
        Receiver* const receiver = receiver_;
        const bool isWoken = !receiver || std::exchange(isWoken_, true);
        lock.unlock();
        if (!isWoken) QCoreApplication::postEvent(receiver, new QEvent(QEvent::User));
    }

    // Runs what is waiting now. Blocks that come meanwhile get another event, so that windows and timers have their
    // turn in between.
    void runWaiting() {
        std::unique_lock lock(mutex_);
        isWoken_ = false;
        for (size_t count = blocks_.size(); count > 0 && !blocks_.empty(); --count) {
            Block block = std::move(blocks_.front());
            blocks_.pop_front();
            blocks_.empty() ? lock.unlock() : wake(lock); // for an event loop inside the block
            {
                const MainTurn turn(block);
                runGuarded(block, label);
                block = {};
            }
            lock.lock();
        }
    }

    std::mutex mutex_;
    std::deque<Block> blocks_;
    Receiver* receiver_ = nullptr;
    bool isWoken_ = false;
};

MainQueue& mainQueue() {
    static auto& queue = *new std::shared_ptr<MainQueue>(std::make_shared<MainQueue>());
    return *queue;
}

void attachMainQueue() {
    mainQueue().attach();
}

} // namespace

Q_COREAPP_STARTUP_FUNCTION(attachMainQueue)

std::shared_ptr<Queue::Core> Queue::Core::makeMain() {
    return mainQueue().shared_from_this();
}

} // namespace vela
