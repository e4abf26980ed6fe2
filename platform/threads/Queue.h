#pragma once

#include <QString>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <type_traits>

namespace vela {

using Block = std::function<void()>;
using Seconds = std::chrono::duration<double>;

// Runs blocks in order, away from the caller. A value: copies name the same queue, and the queue lives until its last
// block has run. Blocks that throw are logged and do not stop the queue. Queues share a pool of threads; a block that
// waits costs a thread of the pool, which then grows.
class Queue {
public:
    enum Kind { Serial, Concurrent };
    enum class Quality { UserInteractive, UserInitiated, Default, Utility, Background };

    // No queue. Calling anything but operator bool on it is an error.
    Queue() = default;
    explicit Queue(const QString& label, Kind kind = Serial, Quality quality = Quality::Default);

    // The queue of the main thread, served by its event loop, also inside modal alerts and while menus are open.
    static Queue main();
    // The shared concurrent queue of that quality.
    static Queue global(Quality quality = Quality::Default);

    // Appends the block and returns at once.
    void async(Block block) const;
    // Lets a queue stand where a function is wanted that runs blocks.
    void operator()(Block block) const { async(std::move(block)); }
    // Runs the block after everything before it, or at once on a concurrent queue, and returns when it is done; its
    // exception reaches the caller. Called on this queue itself it runs the block at once.
    void sync(const Block& block) const;
    template <typename F> auto syncResult(F&& block) const {
        std::optional<std::invoke_result_t<F>> result;
        sync([&] { result.emplace(block()); });
        return std::move(*result);
    }
    // Appends the block when the delay has passed.
    void after(Seconds delay, Block block) const;

    // Whether the calling code runs on this queue, or inside a `sync` made from it.
    bool isCurrent() const;
    QString label() const;

    explicit operator bool() const { return core_ != nullptr; }
    friend bool operator==(const Queue& a, const Queue& b) { return a.core_ == b.core_; }

    class Core;

private:
    explicit Queue(std::shared_ptr<Core> core) : core_(std::move(core)) {}
    std::shared_ptr<Core> core_;
};

// Repeats a block on a queue. Ends when destroyed: no call begins after that, though one may still be running.
class Timer {
public:
    Timer() = default;
    // `first` is the delay of the first call; 0 calls at once. `leeway` lets the system gather wake-ups.
    Timer(const Queue& queue, Seconds interval, Block block, Seconds first = Seconds(-1), Seconds leeway = Seconds(0));
    // One call after the delay, unless the timer goes first.
    static Timer once(const Queue& queue, Seconds delay, Block block);
    Timer(Timer&&) noexcept = default;
    Timer& operator=(Timer&& other) noexcept;
    ~Timer();

    // Suspending nests; a suspended timer makes no calls, and those missed are not made up for.
    void suspend();
    void resume();
    void cancel();
    bool isActive() const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace vela
