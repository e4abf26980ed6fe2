#include "platform/threads/ThreadPool.h"

#include "platform/threads/AlarmClock.h"
#include "platform/threads/InheritPriority.h"
#include "platform/threads/Log.h"
#include "platform/threads/Processors.h"
#include "platform/threads/ThisThread.h"
#include "platform/threads/ThreadStarter.h"

#include <QFile>
#include <algorithm>
#include <unistd.h>

namespace vela {

namespace {

constexpr auto IdleTime = std::chrono::seconds(10);
constexpr auto WatchInterval = std::chrono::milliseconds(5);
constexpr size_t MostInTurn = 256; // that run at the same time, blocked ones included

// Whether the thread waits for something, as the system sees it.
bool isBlocked(pid_t thread) {
    QFile status(QStringLiteral("/proc/self/task/%1/stat").arg(thread));
    if (!status.open(QIODevice::ReadOnly)) return false;
    const QByteArray text = status.readAll();
    return text.mid(text.lastIndexOf(')') + 2, 1) != "R";
}

} // namespace

ThreadPool::ThreadPool(int niceness) : niceness_(niceness) {
    inheritPriority(mutex_);
}

ThreadPool& ThreadPool::forQuality(Queue::Quality quality) {
    // A thread may lower its priority but not raise it again, so each priority has threads of its own.
    static auto& normal = *new ThreadPool(0);
    static auto& utility = *new ThreadPool(5);
    static auto& background = *new ThreadPool(10);
    switch (quality) {
    case Queue::Quality::Utility:
        return utility;
    case Queue::Quality::Background:
        return background;
    default:
        return normal;
    }
}

void ThreadPool::runNow(std::shared_ptr<Job> job) {
    std::unique_lock lock(mutex_);
    Needed threads;
    hand({std::move(job), false}, threads);
    call(lock, threads);
}

void ThreadPool::runInTurn(std::shared_ptr<Job> job) {
    std::unique_lock lock(mutex_);
    inTurn_.push_back(std::move(job));
    Needed threads;
    admit(0, threads);
    call(lock, threads);
}

void ThreadPool::hand(Entry entry, Needed& threads) {
    jobs_.push_back(std::move(entry));
    if (idle_.empty()) return void(++threads.missing);
    threads.resting.push_back(std::move(idle_.back())); // the latest, so that threads too many find their rest, and go
    idle_.pop_back();
    threads.resting.back()->isCalled = true;
}

void ThreadPool::call(std::unique_lock<std::mutex>& lock, const Needed& threads) {
    lock.unlock();
    for (const auto& idler : threads.resting) idler->call.notify_one();
    startThreads(threads.missing);
}

void ThreadPool::startThreads(size_t count) {
    if (count == 0) return;
    // A thread needs memory of its own, and while another program is being started that may take many frames.
    if (isThreadUrgent()) return AlarmClock::shared().at(Clock::now(), [this, count] { startThreads(count); });
    try {
        for (size_t i = 0; i < count; ++i) startThread([this] { work(); }).detach();
    } catch (const std::system_error& error) { // the next thread that is done takes the job
        logMessage(QStringLiteral("No thread for a queue: %1").arg(error.what()));
    }
}

void ThreadPool::admit(size_t blockedJobs, Needed& threads) {
    static const size_t processors = size_t(std::max(2, processorCount()));
    const size_t most = std::min(processors + blockedJobs, MostInTurn);
    while (!inTurn_.empty() && admitted_ < most) {
        ++admitted_;
        hand({std::move(inTurn_.front()), true}, threads);
        inTurn_.pop_front();
    }
    if (inTurn_.empty() || isWatching_) return;
    isWatching_ = true;
    AlarmClock::shared().at(Clock::now() + WatchInterval, [this] { admitForBlocked(); });
}

void ThreadPool::admitForBlocked() {
    std::unique_lock lock(mutex_);
    const auto working = threadsInTurn_;
    lock.unlock();
    const auto blocked = size_t(std::ranges::count_if(working, isBlocked));
    lock.lock();
    isWatching_ = false;
    Needed threads;
    admit(blocked, threads);
    call(lock, threads);
}

bool ThreadPool::rest(std::unique_lock<std::mutex>& lock, const std::shared_ptr<Idler>& self) {
    self->isCalled = false;
    idle_.push_back(self);
    if (self->call.wait_for(lock, IdleTime, [&] { return self->isCalled; })) return true;
    std::erase(idle_, self);
    return false;
}

void ThreadPool::work() {
    const pid_t thread = gettid();
    nameThread("Queue");
    if (niceness_ > 0) lowerThreadPriority(niceness_);
    const auto self = std::make_shared<Idler>(); // whoever calls it may still do so when this thread has gone
    std::unique_lock lock(mutex_);
    for (;;) {
        while (jobs_.empty())
            if (!rest(lock, self)) return;
        Entry entry = std::move(jobs_.front());
        jobs_.pop_front();
        if (entry.isInTurn) threadsInTurn_.push_back(thread);
        lock.unlock();
        entry.job->run();
        entry.job.reset();
        lock.lock();
        if (entry.isInTurn) {
            std::erase(threadsInTurn_, thread);
            --admitted_;
            Needed threads;
            admit(0, threads);
            call(lock, threads);
            lock.lock();
        }
    }
}

} // namespace vela
