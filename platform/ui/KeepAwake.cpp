#include "platform/ui/KeepAwake.h"

#include "platform/threads/Log.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusReply>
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

// What was granted to keep the screen on, and holds until this goes.
class ScreenWish {
public:
    explicit ScreenWish(const QString& reason) : display_(xcb_connect(nullptr, nullptr), xcb_disconnect) {
        const QString self = QStringLiteral("velaCast");
        constexpr uint noWindow = 0, sleepAndIdle = 4 | 8;
        for (const ScreenKeeper& keeper : screenKeepers) {
            const auto reply = callKeeper(keeper, "Inhibit",
                                          keeper.isSession ? QVariantList{self, noWindow, reason, sleepAndIdle}
                                                           : QVariantList{self, reason});
            if (reply.isValid()) granted_.emplace_back(&keeper, reply.value());
        }
        // In Xfce, and where there is no desktop, the X server does it. It listens as long as the connection lives.
        const auto* saver = xcb_get_extension_data(display_.get(), &xcb_screensaver_id);
        if (!saver || !saver->present) return;
        xcb_screensaver_suspend(display_.get(), 1);
        isHeardByX_ = xcb_flush(display_.get()) > 0;
    }
    ~ScreenWish() {
        for (const auto& [keeper, cookie] : granted_)
            callKeeper(*keeper, keeper->isSession ? "Uninhibit" : "UnInhibit", {cookie});
    }
    bool isGranted() const { return isHeardByX_ || !granted_.empty(); }

private:
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> display_;
    std::vector<std::pair<const ScreenKeeper*, uint>> granted_;
    bool isHeardByX_ = false;
};

} // namespace

Token keepAwake(const QString& reason, Block refused) {
    // Away from the caller, since a service that has to start first takes its time.
    static const auto& queue = *new Queue(QStringLiteral("velaCast:KeepAwake"), Queue::Serial, Queue::Quality::Utility);
    const auto wish = std::make_shared<std::unique_ptr<ScreenWish>>();
    queue.async([wish, reason, refused = std::move(refused)] {
        *wish = std::make_unique<ScreenWish>(reason);
        if ((*wish)->isGranted()) return;
        velaLog(LogMiscellaneous, 2, QStringLiteral("The screen may go dark by itself"));
        if (refused) Queue::main().async(refused);
    });
    return Token([wish] { queue.async([wish] { wish->reset(); }); });
}

} // namespace vela
