#include "platform/testing/Testing.h"
#include "platform/ui/Desktop.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {
namespace {

// The part of a desktop that turns the screen off. Notes what it is asked.
class ScreenSaver : public QDBusVirtualObject {
public:
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override {
        requests += message.member() + ' ' + message.arguments().last().toString();
        return connection.send(message.createReply(uint(7)));
    }
    QStringList requests;
};

// In a process of its own, since a process finds its bus only once.
TEST(KeepAwake, DISABLED_TheScreenStaysOnAsLongAsTheToken) {
    const QTemporaryDir folder;
    const QString address = "unix:path=" + folder.filePath("bus");
    QProcess bus;
    bus.start("dbus-daemon", {"--session", "--nofork", "--print-address", "--address=" + address});
    ASSERT_TRUE(bus.waitForStarted() && bus.waitForReadyRead());
    qputenv("DBUS_SESSION_BUS_ADDRESS", address.toLocal8Bit());
    auto connection = QDBusConnection::connectToBus(address, "desktop");
    ScreenSaver saver;
    ASSERT_TRUE(connection.registerVirtualObject("/org/freedesktop/ScreenSaver", &saver));
    ASSERT_TRUE(connection.registerService("org.freedesktop.ScreenSaver"));

    Token token = keepAwake("A show is open");
    EXPECT_TRUE(testing::spinUntil([&] { return !saver.requests.isEmpty(); }));
    token.reset();
    EXPECT_TRUE(testing::spinUntil([&] { return saver.requests.size() == 2; }));
    EXPECT_EQ(saver.requests, (QStringList{"Inhibit A show is open", "UnInhibit 7"}));
    QDBusConnection::disconnectFromBus("desktop");
    bus.kill();
    bus.waitForFinished();
}

TEST(KeepAwake, TheScreenStaysOnAsLongAsTheToken) {
    QProcess test;
    test.setProcessChannelMode(QProcess::MergedChannels);
    test.start(QCoreApplication::applicationFilePath(),
               {"--gtest_filter=KeepAwake.DISABLED_*", "--gtest_also_run_disabled_tests"});
    ASSERT_TRUE(test.waitForFinished());
    EXPECT_EQ(test.exitCode(), 0) << test.readAll().toStdString();
}

} // namespace
} // namespace vela
