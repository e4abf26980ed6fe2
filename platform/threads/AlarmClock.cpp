#include "platform/threads/AlarmClock.h"

#include "platform/threads/Guard.h"
#include "platform/threads/InheritPriority.h"
#include "platform/threads/ThisThread.h"
#include "platform/threads/ThreadStarter.h"

#include <thread>

namespace vela {

AlarmClock& AlarmClock::shared() {
    static auto& clock = *new AlarmClock;
    return clock;
}

AlarmClock::AlarmClock() {
    inheritPriority(mutex_);
    startThread([this] { run(); }).detach();
}

void AlarmClock::at(Clock::time_point due, Block block) {
    std::lock_guard lock(mutex_);
    const auto alarm = alarms_.emplace(due, std::move(block));
    if (alarm == alarms_.begin()) changed_.notify_one();
}

void AlarmClock::run() {
    nameThread("AlarmClock");
    std::unique_lock lock(mutex_);
    for (;;) {
        if (alarms_.empty()) {
            changed_.wait(lock);
        } else if (const auto due = alarms_.begin()->first; due > Clock::now()) {
            changed_.wait_until(lock, due);
        } else {
            Block block = std::move(alarms_.begin()->second);
            alarms_.erase(alarms_.begin());
            lock.unlock();
            runGuarded(block, QStringLiteral("a timer"));
            block = {};
            lock.lock();
        }
    }
}

} // namespace vela
