#include "platform/data/FolderWatcher.h"

#include "platform/threads/Log.h"
#include "platform/threads/ThreadStarter.h"

#include <QFile>
#include <algorithm>
#include <cerrno>
#include <mutex>
#include <sys/inotify.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace vela {

struct FolderWatcher::Watch {
    int number; // as the system names it; two watches of one folder share it
    const Block changed;
    const Queue queue;
    std::atomic<bool> isCalling = false, hasEnded = false;
};

namespace {

constexpr uint32_t events = IN_ATTRIB | IN_CLOSE_WRITE | IN_CREATE | IN_DELETE | IN_DELETE_SELF | IN_MODIFY |
                            IN_MOVE_SELF | IN_MOVED_FROM | IN_MOVED_TO | IN_ONLYDIR;

// The one thread that hears of all folders.
class Listener {
public:
    static Listener& shared() {
        static auto& listener = *new Listener;
        return listener;
    }

    // Touches the folder, whose disk may hang, without holding up anybody else.
    bool add(const std::shared_ptr<FolderWatcher::Watch>& watch, const QString& folder) {
        ++newcomers_;
        watch->number = ::inotify_add_watch(file_, QFile::encodeName(folder).constData(), events);
        if (watch->number < 0 && errno != ENOENT && errno != ENOTDIR) // mostly the system's limit of watches
            velaLog(LogLoading, 1, QStringLiteral("%1 can't be watched: %2").arg(folder, qt_error_string(errno)));
        std::lock_guard lock(mutex_);
        --newcomers_;
        if (watch->number >= 0) watches_.push_back(watch);
        removeUnused();
        return watch->number >= 0;
    }

    void remove(const std::shared_ptr<FolderWatcher::Watch>& watch) {
        std::lock_guard lock(mutex_);
        std::erase(watches_, watch);
        unused_.push_back(watch->number);
        removeUnused();
    }

private:
    Listener() : file_(::inotify_init1(IN_CLOEXEC)) {
        startThread([this] { listen(); }).detach();
    }

    void listen() {
        alignas(inotify_event) char buffer[16384];
        while (true) {
            const ssize_t size = ::read(file_, buffer, sizeof buffer);
            if (size < 0 && errno == EINTR) continue;
            if (size <= 0) return;
            std::lock_guard lock(mutex_);
            for (const char* at = buffer; at < buffer + size;) {
                const auto* event = reinterpret_cast<const inotify_event*>(at);
                // After an overflow nobody knows what was missed.
                for (auto& watch : watches_)
                    if (watch->number == event->wd || event->mask & IN_Q_OVERFLOW) tell(watch);
                at += sizeof(inotify_event) + event->len;
            }
        }
    }

    static void tell(const std::shared_ptr<FolderWatcher::Watch>& watch) {
        if (watch->isCalling.exchange(true)) return;
        watch->queue.async([watch] {
            watch->isCalling = false; // what happens from now on is told again
            if (!watch->hasEnded) watch->changed();
        });
    }

    // Under the mutex. A newcomer may have got the number of a watch that goes.
    void removeUnused() {
        if (newcomers_ > 0) return;
        for (const int number : std::exchange(unused_, {}))
            if (std::ranges::none_of(watches_, [&](auto& other) { return other->number == number; }))
                ::inotify_rm_watch(file_, number);
    }

    const int file_;
    std::atomic<int> newcomers_ = 0;
    std::mutex mutex_;
    std::vector<std::shared_ptr<FolderWatcher::Watch>> watches_;
    std::vector<int> unused_;
};

} // namespace

std::unique_ptr<FolderWatcher> FolderWatcher::watch(const QString& folder, Block changed, const Queue& queue) {
    auto watch = std::make_shared<Watch>(-1, std::move(changed), queue);
    if (!Listener::shared().add(watch, folder)) return nullptr;
    return std::unique_ptr<FolderWatcher>(new FolderWatcher(std::move(watch)));
}

FolderWatcher::~FolderWatcher() {
    watch_->hasEnded = true;
    Listener::shared().remove(watch_);
}

} // namespace vela
