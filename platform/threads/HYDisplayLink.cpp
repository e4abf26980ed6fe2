#include "platform/threads/HYDisplayLink.h"

#include "platform/threads/Guard.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/ThisThread.h"
#include "platform/threads/ThreadStarter.h"

#include <QCoreApplication>
#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

namespace vela {

namespace {

struct Client {
    void call() {
        std::lock_guard lock(calling);
        const Ref<const Object> alive = object.lock();
        if (!isRemoved && (alive || !isObject)) runGuarded(block, QStringLiteral("a client of the display link"));
    }
    void remove() {
        std::lock_guard lock(calling);
        isRemoved = true;
    }

    const bool isHalfRate, isObject;
    const Weak<const Object> object;
    const Block block;
    std::recursive_mutex calling; // also while it is called
    bool isRemoved = false;
};

// Of the screen that the user works on. To be asked on the main thread. By name, since this floor has no windows.
double refreshRate() {
    const auto* const application = QCoreApplication::instance();
    const auto* const screen = application ? application->property("primaryScreen").value<QObject*>() : nullptr;
    const double rate = screen ? screen->property("refreshRate").toDouble() : 0;
    return rate >= 20 && rate <= 500 ? rate : 60;
}

} // namespace

struct HYDisplayLink::State {
    void replace(const void* key, std::shared_ptr<Client> client) {
        std::unique_lock lock(mutex);
        auto& place = clients[key];
        const auto replaced = std::exchange(place, std::move(client));
        if (!place) clients.erase(key);
        changed.notify_one();
        lock.unlock();
        if (replaced) replaced->remove();
    }

    void run() {
        nameThread("HYDisplayLink");
        auto due = Clock::now();
        for (unsigned refresh = 0, step = 1;; refresh += step) {
            const auto current = waitForClients();
            if (refresh % 64 == 0) Queue::main().async([this] { rate = refreshRate(); }); // the user may change it
            for (const auto& client : current)
                if (refresh % 2 == 0 || !client->isHalfRate) client->call();
            step = refresh % 2 == 0 && std::ranges::all_of(current, &Client::isHalfRate) ? 2 : 1;
            const auto interval = clockSpan(Seconds(step / rate));
            due += interval * std::max<int64_t>(1, (Clock::now() - due) / interval + 1);
            std::this_thread::sleep_until(due);
        }
    }

    // Waits until clients are due. Those whose object has gone come a last time, to be freed outside of the mutex.
    std::vector<std::shared_ptr<Client>> waitForClients() {
        std::unique_lock lock(mutex);
        changed.wait(lock, [this] { return !clients.empty(); });
        std::vector<std::shared_ptr<Client>> current;
        for (auto entry = clients.begin(); entry != clients.end();) {
            const auto& client = current.emplace_back(entry->second);
            entry = client->isObject && client->object.expired() ? clients.erase(entry) : std::next(entry);
        }
        return current;
    }

    std::atomic<double> rate{60};
    std::mutex mutex;
    std::condition_variable changed;
    std::map<const void*, std::shared_ptr<Client>> clients;
};

HYDisplayLink& HYDisplayLink::sharedDisplayLink() {
    static auto& link = *new HYDisplayLink;
    return link;
}

HYDisplayLink::HYDisplayLink() : state_(*new State) {
    startThread([this] { state_.run(); }).detach();
}

void HYDisplayLink::addClient(const Object* client, bool halfRefreshRate, Block block) {
    state_.replace(client, std::make_shared<Client>(halfRefreshRate, true, weakOf(client), std::move(block)));
}

void HYDisplayLink::removeClient(const Object* client) {
    state_.replace(client, nullptr);
}

Token HYDisplayLink::addClient(bool halfRefreshRate, Block block) {
    const auto client = std::make_shared<Client>(halfRefreshRate, false, Weak<const Object>(), std::move(block));
    state_.replace(client.get(), client);
    return Token([this, key = client.get()] { state_.replace(key, nullptr); });
}

} // namespace vela
