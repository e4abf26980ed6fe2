#pragma once

#include "platform/threads/Queue.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <sys/types.h>
#include <vector>

namespace vela {

// The threads behind the queues. They stay for a while after their last job and are never joined: the pools live as
// long as the process.
class ThreadPool {
public:
    class Job {
    public:
        virtual ~Job() = default;
        virtual void run() = 0;
    };

    static ThreadPool& forQuality(Queue::Quality quality);

    // Runs the job on a thread of its own, at once.
    void runNow(std::shared_ptr<Job> job);
    // Runs the job when a processor is free for it; a job that waits for something frees the one it had.
    void runInTurn(std::shared_ptr<Job> job);

private:
    struct Entry {
        std::shared_ptr<Job> job;
        bool isInTurn;
    };

    // A thread that rests. Each waits on a variable of its own. The thread that draws the program calls them, and with
    // a shared one that may have to wait until those called earlier get a processor.
    struct Idler {
        std::condition_variable call;
        bool isCalled = false;
    };
    // Threads for new jobs. They are called and started without the mutex: those that draw the program come here, too,
    // and who is called with it wakes up just to wait for it.
    struct Needed {
        std::vector<std::shared_ptr<Idler>> resting;
        size_t missing = 0;
    };

    explicit ThreadPool(int niceness);
    // Called with the mutex held.
    void hand(Entry entry, Needed& threads);
    void admit(size_t blockedJobs, Needed& threads);
    void call(std::unique_lock<std::mutex>& lock, const Needed& threads);
    void startThreads(size_t count);
    void admitForBlocked();
    void work();
    // With the mutex held. Tells whether the thread was called; otherwise nobody needed it for long.
    bool rest(std::unique_lock<std::mutex>& lock, const std::shared_ptr<Idler>& self);

    const int niceness_;

    std::mutex mutex_;
    std::deque<Entry> jobs_; // each has a thread that was called or is about to start
    std::vector<std::shared_ptr<Idler>> idle_;
    std::deque<std::shared_ptr<Job>> inTurn_; // wait for a processor
    size_t admitted_ = 0;                     // those that got one and are not done
    std::vector<pid_t> threadsInTurn_;        // that run them
    bool isWatching_ = false;
};

} // namespace vela
