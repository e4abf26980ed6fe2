#include "platform/object/NotificationCenter.h"

#include "platform/object/FirstException.h"

#include <QHash>
#include <algorithm>
#include <vector>

namespace vela {

struct NotificationCenter::Entry {
    QString name;
    Weak<const Object> observer, sender;
    bool hasObserver, hasSender;
    NotificationHandler handler;
    Executor executor;
    std::atomic<bool> ended = false;

    void call(Notification& notification) const {
        const auto alive = observer.lock();
        if (!ended && (alive || !hasObserver)) handler(notification);
    }
};

struct NotificationCenter::State {
    using List = std::vector<std::shared_ptr<Entry>>;

    std::mutex mutex;
    // Replaced, never changed, so that a round of calls goes through the list as it was when the notice was posted.
    QHash<QString, std::shared_ptr<const List>> entries;

    void remove(const std::shared_ptr<Entry>& entry) {
        std::shared_ptr<const List> before; // freed outside the lock
        std::lock_guard lock(mutex);
        before = entries.take(entry->name);
        auto now = std::make_shared<List>(*before);
        std::erase(*now, entry);
        if (!now->empty()) entries.insert(entry->name, std::move(now));
    }
};

NotificationCenter::NotificationCenter() : state_(std::make_shared<State>()) {}
NotificationCenter::~NotificationCenter() = default;

NotificationCenter& NotificationCenter::shared() {
    static auto& center = *new NotificationCenter;
    return center;
}

Token NotificationCenter::observe(const Object* observer, const QString& name, const Object* sender,
                                  NotificationHandler handler, Executor executor) {
    const auto weak = [](const Object* object) { return object ? object->weak_from_this() : Weak<const Object>(); };
    auto entry = std::make_shared<Entry>(name, weak(observer), weak(sender), observer != nullptr, sender != nullptr,
                                         std::move(handler), std::move(executor));
    {
        std::lock_guard lock(state_->mutex);
        auto& entries = state_->entries[name];
        auto now = entries ? std::make_shared<State::List>(*entries) : std::make_shared<State::List>();
        now->push_back(entry);
        entries = std::move(now);
    }
    return Token([state = std::weak_ptr(state_), entry = std::move(entry)] {
        entry->ended = true;
        if (auto alive = state.lock()) alive->remove(entry);
    });
}

Token NotificationCenter::observe(const QString& name, NotificationHandler handler, Executor executor) {
    return observe(nullptr, name, nullptr, std::move(handler), std::move(executor));
}

Notification NotificationCenter::post(const QString& name, const Object* sender, const QVariantMap& userInfo) {
    const auto from = sender ? sender->weak_from_this() : Weak<const Object>();
    Notification notification{name, std::const_pointer_cast<Object>(from.lock()), userInfo};
    std::shared_ptr<const State::List> entries;
    {
        std::lock_guard lock(state_->mutex);
        entries = state_->entries.value(name);
    }
    if (!entries) return notification;
    FirstException thrown;
    for (const auto& entry : *entries) {
        if (entry->hasSender && !(sender && isSameObject(entry->sender, from))) continue;
        thrown.guard([&] {
            if (entry->executor)
                entry->executor([entry, own = notification]() mutable { entry->call(own); });
            else
                entry->call(notification);
        });
    }
    thrown.rethrow();
    return notification;
}

} // namespace vela
