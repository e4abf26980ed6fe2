#include "platform/ui/KeepAwake.h"

#include "platform/threads/Log.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusReply>
#include <QDBusUnixFileDescriptor>
#include <algorithm>
#include <map>
#include <xcb/screensaver.h>

namespace vela {

namespace {

// One who turns the screen off or sends the machine to sleep. Which of them there are differs from desktop to desktop.
// Xfce's power manager is left out: it often crashes when a wish ends, and the X server has the last word there.
struct ScreenKeeper {
    const char *service, *path, *interface;
    bool isSession = false; // which wants to know more
};
constexpr ScreenKeeper screenKeepers[] = {
    {"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "org.freedesktop.ScreenSaver"}, // GNOME, KDE
    {"org.xfce.ScreenSaver", "/org/xfce/ScreenSaver", "org.xfce.ScreenSaver"},
    {"org.gnome.SessionManager", "/org/gnome/SessionManager", "org.gnome.SessionManager", true}, // MATE
};

QDBusReply<uint> callKeeper(const ScreenKeeper& keeper, const char* method, const QVariantList& arguments) {
    auto message = QDBusMessage::createMethodCall(keeper.service, keeper.path, keeper.interface, method);
    message.setArguments(arguments);
    message.setAutoStartService(&keeper == screenKeepers); // no desktop gets another one's
    return QDBusConnection::sessionBus().call(message);
}

// Empty while it does not run, and another one each time that it is started.
QString runOf(const ScreenKeeper& keeper) {
    auto message = QDBusMessage::createMethodCall("org.freedesktop.DBus", "/org/freedesktop/DBus",
                                                  "org.freedesktop.DBus", "GetNameOwner");
    message.setArguments({QString(keeper.service)});
    return QDBusReply<QString>(QDBusConnection::sessionBus().call(message)).value();
}

// The system's own, which holds as long as it is open. The first mode that is known counts.
QDBusUnixFileDescriptor lockAgainst(const QString& what, const QString& reason, const QStringList& modes) {
    for (const QString& mode : modes) {
        auto message = QDBusMessage::createMethodCall("org.freedesktop.login1", "/org/freedesktop/login1",
                                                      "org.freedesktop.login1.Manager", "Inhibit");
        message.setArguments({what, QStringLiteral("velaCast"), reason, mode});
        const QDBusReply<QDBusUnixFileDescriptor> lock = QDBusConnection::systemBus().call(message);
        if (lock.isValid()) return lock.value();
    }
    velaLog(LogMiscellaneous, 2, QStringLiteral("The system gives no lock against \"%1\"").arg(what));
    return {};
}

// What was granted to keep the screen on, and holds until this goes. Made and freed on the queue.
class ScreenWish {
public:
    ScreenWish(const QString& reason, const Queue& queue, Seconds betweenLooks)
        : reason_(reason),
          sleepLock_(lockAgainst("sleep", reason, {"block-weak", "block"})),
          idleLock_(lockAgainst("idle", reason, {"block"})),
          display_(xcb_connect(nullptr, nullptr), xcb_disconnect) {
        for (const ScreenKeeper& keeper : screenKeepers) ask(keeper);
        // A program that is started at log-in may be there before its desktop.
        looks_ = Timer(queue, betweenLooks, [this] {
            for (const ScreenKeeper& keeper : screenKeepers)
                if (const QString run = runOf(keeper); !run.isEmpty() && run != grants_[&keeper].run) ask(keeper);
        });
        // In Xfce, and where there is no desktop, the X server does it. It listens as long as the connection lives.
        const auto* saver = xcb_get_extension_data(display_.get(), &xcb_screensaver_id);
        if (!saver || !saver->present) return;
        xcb_screensaver_suspend(display_.get(), 1);
        isHeardByX_ = xcb_flush(display_.get()) > 0;
    }
    ~ScreenWish() {
        for (const auto& [keeper, grant] : grants_)
            if (grant.cookie) callKeeper(*keeper, keeper->isSession ? "Uninhibit" : "UnInhibit", {*grant.cookie});
    }
    bool isGranted() const {
        return isHeardByX_ || std::ranges::any_of(grants_, [](const auto& each) { return bool(each.second.cookie); });
    }

private:
    struct Grant {
        QString run;
        std::optional<uint> cookie; // none when it was refused
    };

    void ask(const ScreenKeeper& keeper) {
        const QString self = QStringLiteral("velaCast");
        constexpr uint noWindow = 0, sleepAndIdle = 4 | 8;
        const auto reply = callKeeper(keeper, "Inhibit",
                                      keeper.isSession ? QVariantList{self, noWindow, reason_, sleepAndIdle}
                                                       : QVariantList{self, reason_});
        grants_[&keeper] = {runOf(keeper), reply.isValid() ? std::optional(reply.value()) : std::nullopt};
    }

    const QString reason_;
    // The session of another user, who has gone, sends the whole machine to sleep, and so does the log-in screen after
    // "Switch User". Whoever has the lock may still do that by hand: Debian 12 knows only the second mode, and means by
    // it what later systems mean by the first.
    const QDBusUnixFileDescriptor sleepLock_;
    // What turns the screens off under Sway asks nobody else, and heeds the strong mode alone.
    const QDBusUnixFileDescriptor idleLock_;
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> display_;
    std::map<const ScreenKeeper*, Grant> grants_;
    bool isHeardByX_ = false;
    Timer looks_; // last: it uses the others
};

} // namespace

Token keepAwake(const QString& reason, Block refused, Seconds betweenLooks) {
    // Away from the caller, since a service that has to start first takes its time.
    static const auto& queue = *new Queue(QStringLiteral("velaCast:KeepAwake"), Queue::Serial, Queue::Quality::Utility);
    const auto wish = std::make_shared<std::unique_ptr<ScreenWish>>();
    queue.async([wish, reason, betweenLooks, refused = std::move(refused)] {
        *wish = std::make_unique<ScreenWish>(reason, queue, betweenLooks);
        if ((*wish)->isGranted()) return;
        velaLog(LogMiscellaneous, 2, QStringLiteral("The screen may go dark by itself"));
        if (refused) Queue::main().async(refused);
    });
    return Token([wish] { queue.async([wish] { wish->reset(); }); });
}

} // namespace vela
