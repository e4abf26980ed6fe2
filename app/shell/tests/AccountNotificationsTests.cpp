#include "shell/MenuEntries.h"
#include "shell/notifications/AccountNotifications.h"
#include "testing/Testing.h"
#include "ui/Alert.h"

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

    postAccountNotificationWithId(802, "Additional setup needed.", "Enable <RTMP> first.", QUrl("file:///gone.png"));
    ASSERT_TRUE(testing::spinUntil([&] { return desktop.shown.size() == 1; }));
    EXPECT_EQ(desktop.shown[0][3], "Additional setup needed.");
    EXPECT_EQ(desktop.shown[0][4], "Enable &lt;RTMP&gt; first.");
    postAccountNotificationWithId(802, "Additional setup needed.", "Enable RTMP first.");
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

    // Windows stand in for them now, which nobody closes.
    setHasDisplay(true);
    QStringList windows;
    Alert::setAnswerer([&](Alert& alert) { return windows += alert.messageText, std::optional<int>(); });
    for (const auto& [code, title] : {std::pair(201, "Expired."), {201, "Expired."}, {802, "Other."}})
        postAccountNotificationWithId(code, title, "");
    EXPECT_TRUE(testing::spinUntil([&] { return windows.contains("Other."); }));
    EXPECT_EQ(windows, QStringList({"Expired.", "Other."}));
    Alert::setAnswerer({});
    setHasDisplay(false);
}

} // namespace
} // namespace vela
