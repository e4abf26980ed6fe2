#pragma once

#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"

#include <mutex>

namespace vela {

enum class NetworkStatus { notReachable, reachableViaWiFi, reachableViaWWAN };
// "No Connection", "WiFi" or "Cellular".
QString textOf(NetworkStatus status);

inline const QString ReachabilityChangedNotification = QStringLiteral("ReachabilityChangedNotification");

// Watches whether the network, or one host, can be reached. Each query asks the system anew, and for a host it may wait
// until the name is resolved.
class Reachability : public Object {
public:
    // Where the flags of platform/net/NetworkStatus.h come from, and the news that they may have changed.
    struct Source {
        std::function<unsigned()> flags;
        std::function<Token(const Queue& queue, Block changed)> observe;
    };

    // Without a host name: whether there is any way out of this machine.
    Reachability() : Reachability(QString()) {}
    explicit Reachability(const QString& hostname);
    explicit Reachability(Source reachabilityRef);

    // The first is called soon after the start, on a queue of this object, later ones come on the main thread; the
    // notification too. Set them before the start.
    std::function<void(Reachability&)> whenReachable, whenUnreachable;
    NotificationCenter* notificationCenter = &NotificationCenter::shared();

    // Does nothing while running. The error says that the system gives no news.
    Result<void> startNotifier();
    void stopNotifier();

    bool isReachable() const;
    bool isReachableViaWiFi() const;
    bool isReachableViaWWAN() const { return false; } // there is no such kind of network here
    NetworkStatus currentReachabilityStatus() const;
    QString currentReachabilityString() const { return textOf(currentReachabilityStatus()); }
    // Ten letters, one for each flag: "-R -------".
    QString description() const override;

private:
    void reachabilityChanged(unsigned flags);

    const Source source_;
    const Queue reachabilitySerialQueue_;
    std::mutex mutex_; // guards the next two
    Token news_;
    std::optional<unsigned> previousFlags_; // of the last call
};

inline const QString ReachabilityErrorDomain = QStringLiteral("ReachabilityError");
enum ReachabilityError { unableToSetCallback = 2 };

} // namespace vela
