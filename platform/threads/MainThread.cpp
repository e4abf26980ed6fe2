#include "platform/threads/MainThread.h"

#include "platform/threads/MainTurn.h"

#include <mutex>
#include <unistd.h>
#include <unordered_map>

namespace vela {

bool isMainThread() {
    thread_local const bool isMain = gettid() == getpid();
    return isMain;
}

void dispatch_async_to_main_if_needed(Block block) {
    if (isMainThread())
        block();
    else
        Queue::main().async(std::move(block));
}

void dangerously_dispatch_sync_to_main_if_needed(const Block& block) {
    Queue::main().sync(block);
}

namespace {

// The delayed calls that are still to come, by their targets.
class DelayedCalls {
public:
    static DelayedCalls& shared() {
        static auto& calls = *new DelayedCalls;
        return calls;
    }

    void add(const Ref<Object>& target, const QString& key, Block block, const QVariant& argument, Seconds delay) {
        const quint64 number = ++lastNumber_;
        {
            std::lock_guard lock(mutex_);
            calls_.emplace(target.get(), Call{number, target, key, argument, std::move(block)});
        }
        const auto run = [this, pointer = target.get(), number] { take(pointer, number); };
        if (delay.count() > 0)
            Queue::main().after(delay, run);
        else
            Queue::main().async(run);
    }

    template <typename Condition> void cancel(const Object* target, const Condition& condition) {
        std::vector<Call> cancelled; // go after the mutex
        std::lock_guard lock(mutex_);
        auto [call, end] = calls_.equal_range(target);
        while (call != end) {
            if (condition(call->second)) {
                cancelled.push_back(std::move(call->second));
                call = calls_.erase(call);
            } else {
                ++call;
            }
        }
    }

    struct Call {
        quint64 number;
        Weak<Object> target;
        QString key;
        QVariant argument;
        Block block;
    };

private:
    void take(const Object* pointer, quint64 number) {
        std::unique_lock lock(mutex_);
        auto [call, end] = calls_.equal_range(pointer);
        while (call != end && call->second.number != number) ++call;
        if (call == end) return;
        const Call taken = std::move(call->second);
        calls_.erase(call);
        lock.unlock();
        const auto target = taken.target.lock();
        if (!target) return;
        const MainTurn turn(taken.block);
        taken.block();
    }

    std::mutex mutex_;
    std::unordered_multimap<const Object*, Call> calls_;
    std::atomic<quint64> lastNumber_{0};
};

} // namespace

void performCoalesced(const Ref<Object>& target, const QString& key, Block block, const QVariant& argument,
                      Seconds delay) {
    cancelDelayed(target.get(), key, argument);
    performDelayed(target, key, std::move(block), argument, delay);
}

void performDelayed(const Ref<Object>& target, const QString& key, Block block, const QVariant& argument,
                    Seconds delay) {
    DelayedCalls::shared().add(target, key, std::move(block), argument, delay);
}

void cancelDelayed(const Object* target, const QString& key, const QVariant& argument) {
    DelayedCalls::shared().cancel(target,
                                  [&](const auto& call) { return call.key == key && call.argument == argument; });
}

void cancelAllDelayed(const Object* target) {
    DelayedCalls::shared().cancel(target, [](const auto&) { return true; });
}

} // namespace vela
