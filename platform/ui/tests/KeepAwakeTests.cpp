#include "platform/data/FileDescriptor.h"
#include "platform/testing/Testing.h"
#include "platform/ui/KeepAwake.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusUnixFileDescriptor>
#include <QDBusVirtualObject>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <map>
#include <poll.h>
#include <unistd.h>

namespace vela {
namespace {

// The parts of desktops that turn the screen off. Notes what they are asked.
class ScreenKeepers : public QDBusVirtualObject {
public:
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override {
        QStringList words{message.interface(), message.member()};
        for (const QVariant& argument : message.arguments()) words += argument.toString();
        requests += words.join(' ');
        return connection.send(message.createReply(uint(requests.size())));
    }
    QStringList requests;
};

// The system's own part, which sends the machine to sleep for any user, and tells others whether somebody is there. As
// in Debian 12 it knows but one mode.
class LoginManager : public QDBusVirtualObject {
public:
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override {
        const QVariantList wish = message.arguments();
        int ends[2];
        if (wish.value(3).toString() != "block" || pipe(ends) != 0)
            return connection.send(message.createErrorReply(QDBusError::InvalidArgs, "Invalid mode specification"));
        locks_.erase(wish.value(0).toString());
        locks_.try_emplace(wish.value(0).toString(), ends[0]);
        const FileDescriptor theirs(ends[1]);
        return connection.send(message.createReply(QVariant::fromValue(QDBusUnixFileDescriptor(theirs))));
    }
    // Until they close it.
    bool isLockedAgainst(const QString& what) const {
        const auto lock = locks_.find(what);
        pollfd end{lock == locks_.end() ? -1 : int(lock->second), POLLIN, 0};
        return lock != locks_.end() && poll(&end, 1, 0) == 0;
    }

private:
    std::map<QString, FileDescriptor> locks_;
};

// In a process of its own, since a process finds its bus only once.
TEST(KeepAwake, DISABLED_TheScreenStaysOnAsLongAsTheToken) {
    const QTemporaryDir folder;
    const QString address = "unix:path=" + folder.filePath("bus");
    QProcess bus;
    bus.start("dbus-daemon", {"--session", "--nofork", "--print-address", "--address=" + address});
    ASSERT_TRUE(bus.waitForStarted() && bus.waitForReadyRead());
    for (const char* name : {"DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"})
        qputenv(name, address.toLocal8Bit());
    auto connection = QDBusConnection::connectToBus(address, "desktop");
    ScreenKeepers keepers;
    for (const char* name : {"org.freedesktop.ScreenSaver", "org.gnome.SessionManager"}) {
        ASSERT_TRUE(connection.registerService(name));
        ASSERT_TRUE(connection.registerVirtualObject('/' + QString(name).replace('.', '/'), &keepers,
                                                     QDBusConnection::SubPath));
    }
    LoginManager logins;
    ASSERT_TRUE(connection.registerService("org.freedesktop.login1"));
    ASSERT_TRUE(connection.registerVirtualObject("/org/freedesktop/login1", &logins));

    bool isRefused = false;
    Token token = keepAwake("A show is open", [&] { isRefused = true; });
    EXPECT_TRUE(testing::spinUntil([&] { return keepers.requests.size() == 2; }));
    EXPECT_TRUE(testing::spinUntil([&] { return logins.isLockedAgainst("sleep"); }))
        << "another user's session does it";
    EXPECT_TRUE(testing::spinUntil([&] { return logins.isLockedAgainst("idle"); })) << "Sway turns all screens off";
    token.reset();
    EXPECT_TRUE(testing::spinUntil([&] { return keepers.requests.size() == 4; }));
    EXPECT_TRUE(
        testing::spinUntil([&] { return !logins.isLockedAgainst("sleep") && !logins.isLockedAgainst("idle"); }));
    EXPECT_EQ(keepers.requests.join('\n').toStdString(),
              "org.freedesktop.ScreenSaver Inhibit velaCast A show is open\n"
              "org.gnome.SessionManager Inhibit velaCast 0 A show is open 12\n"
              "org.freedesktop.ScreenSaver UnInhibit 1\n"
              "org.gnome.SessionManager Uninhibit 2");
    EXPECT_FALSE(isRefused);

    // One that starts later than the program, as at log-in.
    connection.unregisterService("org.freedesktop.ScreenSaver");
    keepers.requests.clear();
    token = keepAwake(
        "A show is open", [] {}, Seconds(0.05));
    EXPECT_TRUE(testing::spinUntil([&] { return keepers.requests.size() == 1; }));
    ASSERT_TRUE(connection.registerService("org.freedesktop.ScreenSaver"));
    EXPECT_TRUE(testing::spinUntil([&] { return keepers.requests.size() == 2; }));
    EXPECT_EQ(keepers.requests.last(), "org.freedesktop.ScreenSaver Inhibit velaCast A show is open");
    token.reset();
    EXPECT_TRUE(testing::spinUntil([&] { return keepers.requests.size() == 4; }));

    // A desktop that knows none of them.
    for (const char* name : {"org.freedesktop.ScreenSaver", "org.gnome.SessionManager"})
        connection.unregisterService(name);
    qunsetenv("DISPLAY");
    token = keepAwake("A show is open", [&] { isRefused = true; });
    EXPECT_TRUE(testing::spinUntil([&] { return isRefused; }));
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
