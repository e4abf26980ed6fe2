#include "platform/threads/ParallelFor.h"

#include "platform/threads/HostClock.h"
#include "platform/threads/InheritPriority.h"
#include "platform/threads/Processors.h"
#include "platform/threads/RealtimeKit.h"
#include "platform/threads/ThisThread.h"
#include "platform/threads/ThreadStarter.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <vector>

namespace vela {

namespace {

struct Job {
    const int count;
    void* const body;
    void (*const call)(void*, int);
    std::atomic<int> callsLeft; // of helpers
    const bool isUrgent = isThreadUrgent();
    std::atomic<int> next{0};
    int helpers = 0; // under the team's mutex
    std::condition_variable helpersLeft;

    // False when none was left.
    bool doNext() {
        const int index = next.fetch_add(1, std::memory_order_relaxed);
        if (index < count) call(body, index);
        return index < count;
    }
    bool hasWork() const { return next.load(std::memory_order_relaxed) < count; }
};

// Threads that help with jobs. A job lives on its caller's stack, so it is only touched under the mutex or while it
// counts a helper. Helpers leave other jobs for an urgent one as soon as they are done with the index in hand.
class Team {
public:
    Team() {
        inheritPriority(mutex_);
        const int helpers = std::min(processorCount() - 1, helperPlaces());
        for (int i = 0; i < helpers; ++i) startThread([this] { help(); }).detach();
    }

    void run(Job& job) {
        {
            std::lock_guard lock(mutex_);
            jobs_.insert(job.isUrgent ? std::ranges::find(jobs_, false, &Job::isUrgent) : jobs_.end(), &job);
            if (job.isUrgent) ++urgentArrivals_;
        }
        callHelpers(job);
        constexpr uint64_t patience = 2'000'000; // nanoseconds
        for (const uint64_t begin = hostTime(); job.doNext();) {
            if (job.callsLeft > 0 || hostTime() - begin < patience) continue;
            job.callsLeft = allHelpers;
            callHelpers(job);
        }
        std::unique_lock lock(mutex_);
        std::erase(jobs_, &job);
        job.helpersLeft.wait(lock, [&] { return job.helpers == 0; });
    }

private:
    // Each of them calls two more, as long as there is work: a short job is done before many have woken up, which takes
    // longer than the job.
    void callHelpers(Job& job) {
        for (int i = 0; i < 2 && job.hasWork() && job.callsLeft > 0; ++i, --job.callsLeft) wanted_.notify_one();
    }

    void help() {
        nameThread("vela:bands");
        // The caller may be drawing the picture that goes on air next, and waits for every helper that has begun: none
        // may be left behind ordinary work.
        makeThreadRealtime(RealtimeWork::Helping);
        std::unique_lock lock(mutex_);
        while (true) {
            auto found = std::find_if(jobs_.begin(), jobs_.end(), [](Job* job) { return job->hasWork(); });
            if (found == jobs_.end()) {
                wanted_.wait(lock);
                continue;
            }
            Job& job = **found;
            const bool isMissedElsewhere = std::any_of(found + 1, jobs_.end(), [](Job* job) { return job->hasWork(); });
            ++job.helpers;
            const unsigned arrivals = urgentArrivals_;
            lock.unlock();
            if (isMissedElsewhere) wanted_.notify_one(); // another job may have called this helper
            callHelpers(job);
            setThreadUrgent(job.isUrgent); // for calls within the job
            while (job.doNext() && (job.isUrgent || urgentArrivals_ == arrivals)) {
            }
            lock.lock();
            if (--job.helpers == 0) job.helpersLeft.notify_all();
        }
    }

    std::mutex mutex_;
    std::condition_variable wanted_;
    std::vector<Job*> jobs_; // the urgent ones first
    std::atomic<unsigned> urgentArrivals_{0};
};

} // namespace

void parallelForRaw(int count, void* body, void (*call)(void* body, int index), int helpers) {
    if (count == 1) call(body, 0);
    if (count <= 1) return;
    Job job{count, body, call, helpers};
    static Team* team = new Team; // its threads may run until the process ends
    team->run(job);
}

} // namespace vela
