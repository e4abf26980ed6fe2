#pragma once

#include "platform/object/Object.h"

namespace vela {

// Where a handler runs: gets the call and makes it, now or later. A Queue is one, and so is
// dispatch_async_to_main_if_needed, which makes the call before `post` returns when that is on the main thread.
using Executor = std::function<void(std::function<void()>)>;

struct Notification {
    QString name;
    Ref<Object> sender;   // may be empty
    QVariantMap userInfo; // observers on the poster's thread may add to it, and the poster reads it afterwards
};
using NotificationHandler = std::function<void(Notification&)>;

// Tells by name that something has happened. Safe from any thread; handlers run outside of its lock, in the order in
// which they were registered.
class NotificationCenter {
public:
    // Lives until the process ends.
    static NotificationCenter& shared();

    // Calls the handler for that name, and only for that sender when one is given. Without an executor it runs on the
    // poster's thread before `post` returns; with one it gets a notification of its own. The observer is held weakly
    // and kept alive during a call.
    [[nodiscard]] Token observe(const Object* observer, const QString& name, const Object* sender,
                                NotificationHandler handler, Executor executor = {});
    // Without an observer the token alone decides.
    [[nodiscard]] Token observe(const QString& name, NotificationHandler handler, Executor executor = {});

    // Returns the notification as the observers left it. When a handler throws, the others are called all the same.
    Notification post(const QString& name, const Object* sender = nullptr, const QVariantMap& userInfo = {});

    NotificationCenter();
    ~NotificationCenter();

private:
    struct Entry;
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace vela
