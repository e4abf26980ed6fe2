#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/notifications/AccountNotifications.h"
#include "platform/testing/Testing.h"
#include "platform/ui/Alert.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {
namespace {

// A desktop that notes what it is asked to show.
class Desktop : public QDBusVirtualObject {
public:
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override {
        shown += message.arguments();
        return connection.send(message.createReply(uint(41 + shown.size())));
    }
    QList<QVariantList> shown;
};

TEST(AccountNotifications, ShowOpensTheAccounts) {
    const QTemporaryDir folder;
    const QString address = "unix:path=" + folder.filePath("bus");
    QProcess bus;
    bus.start("dbus-daemon", {"--session", "--nofork", "--print-address", "--address=" + address});
    ASSERT_TRUE(bus.waitForStarted() && bus.waitForReadyRead());
    qputenv("DBUS_SESSION_BUS_ADDRESS", address.toLocal8Bit()); // nothing in this process has used a bus before

    auto connection = QDBusConnection::connectToBus(address, "desktop");
    Desktop desktop;
    ASSERT_TRUE(connection.registerVirtualObject("/org/freedesktop/Notifications", &desktop));
    ASSERT_TRUE(connection.registerService("org.freedesktop.Notifications"));
    QStringList panes;
    addApplicationAction("selectPrefPane:",
                         [&](const ActionSender& sender) { panes += sender.representedObject.toString(); });

    postAccountNotificationWithId(802, "BoxCast", "Additional setup needed.", "Enable <RTMP> first.",
                                  QUrl("file:///gone.png"));
    ASSERT_TRUE(testing::spinUntil([&] { return desktop.shown.size() == 1; }));
    EXPECT_EQ(desktop.shown[0][3], "Additional setup needed.");
    EXPECT_EQ(desktop.shown[0][4], "BoxCast: Enable &lt;RTMP&gt; first.");
    postAccountNotificationWithId(802, "BoxCast", "Additional setup needed.", "Enable RTMP first.");
    ASSERT_TRUE(testing::spinUntil([&] { return desktop.shown.size() == 2; }));
    EXPECT_EQ(desktop.shown[1][1], 42u); // in the place of the first

    const auto click = [&](uint id, const QString& action) {
        auto signal = QDBusMessage::createSignal("/org/freedesktop/Notifications", "org.freedesktop.Notifications",
                                                 "ActionInvoked");
        signal << id << action;
        connection.send(signal);
    };
    click(43, "default");
    click(7, "ShowAccPrefPane"); // somebody else's
    click(43, "ShowAccPrefPane");
    EXPECT_TRUE(testing::spinUntil([&] { return !panes.isEmpty(); }));
    EXPECT_EQ(panes, QStringList("HYPrefsAccounts"));
    QDBusConnection::disconnectFromBus("desktop");
    bus.kill();
    bus.waitForFinished();

    // A window stands in for them now: one for all that comes, and the next when it is closed.
    setHasDisplay(true);
    QStringList windows;
    Alert::setAnswerer(
        [&](Alert& alert) { return windows += alert.messageText + '|' + alert.informativeText, std::optional<int>(); });
    for (const auto& [code, account] :
         {std::pair(401, "Twitch - a"), {401, "Twitch - b"}, {803, "BoxCast"}, {803, "BoxCast"}})
        postAccountNotificationWithId(code, account, "Expired.", "Renew it.");
    EXPECT_TRUE(testing::spinUntil([&] { return !windows.isEmpty(); }));
    postAccountNotificationWithId(802, "BoxCast", "Setup needed.", "Enable RTMP.");
    EXPECT_FALSE(testing::spinUntil([&] { return windows.size() > 1; }, 3500));
    for (QWidget* window : QApplication::topLevelWidgets())
        if (window->objectName() == "alert") window->close();
    EXPECT_TRUE(testing::spinUntil([&] { return windows.size() > 1; }));
    EXPECT_EQ(windows, QStringList({"Several accounts need your attention.|Twitch - a: Expired. Renew it.\n\n"
                                    "Twitch - b: Expired. Renew it.\n\nBoxCast: Expired. Renew it.",
                                    "Setup needed.|BoxCast: Enable RTMP."}));
    Alert::setAnswerer({});
    setHasDisplay(false);
}

} // namespace
} // namespace vela
