#include "platform/threads/RealtimeKit.h"

#include "platform/testing/Testing.h"
#include "platform/threads/Processors.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <latch>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>

namespace vela {
namespace {

// The service as it is, but for its patience: it has a place for so many threads.
class Kit : public QDBusVirtualObject {
public:
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override {
        const auto thread = pid_t(message.arguments().first().toULongLong());
        if (qsizetype(favoured.size()) == places)
            return connection.send(message.createErrorReply(QDBusError::AccessDenied, "Operation not permitted"));
        favoured += thread;
        return connection.send(message.createReply());
    }
    qsizetype places = 18; // that the sound server and the desktop have left
    QList<pid_t> favoured;
};

// Threads that ask for a priority and then wait for their end.
class Threads {
public:
    Threads(int count, RealtimeWork work) : asked_(count) {
        for (int i = 0; i < count; ++i)
            threads_.emplace_back([this, work, i](const std::stop_token& stop) {
                ids[i] = gettid();
                askForHighPriority(ids[i], work, Seconds(0.05));
                asked_.count_down();
                while (!stop.stop_requested()) {
                    if (pid_t own = ids[i]; leaving.compare_exchange_strong(own, 0)) endThreadRealtime();
                    std::this_thread::sleep_for(std::chrono::milliseconds(10));
                }
            });
        asked_.wait();
    }
    bool areAllIn(const QList<pid_t>& favoured) const {
        return std::all_of(ids.begin(), ids.begin() + std::ssize(threads_),
                           [&](pid_t one) { return favoured.contains(one); });
    }

    std::array<pid_t, 30> ids{};
    std::atomic<pid_t> leaving = 0; // goes on to do something else

private:
    std::latch asked_;
    std::vector<std::jthread> threads_;
};

// In a process of its own, since a process finds its bus only once.
TEST(RealtimeKit, DISABLED_ServesSoundAndClocksFirst) {
    const QTemporaryDir folder;
    const QString address = "unix:path=" + folder.filePath("bus");
    QProcess bus;
    bus.start("dbus-daemon", {"--session", "--nofork", "--print-address", "--address=" + address});
    ASSERT_TRUE(bus.waitForStarted() && bus.waitForReadyRead());
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", address.toLocal8Bit());
    auto connection = QDBusConnection::connectToBus(address, "desktop");
    Kit kit;
    ASSERT_TRUE(connection.registerVirtualObject("/org/freedesktop/RealtimeKit1", &kit));
    ASSERT_TRUE(connection.registerService("org.freedesktop.RealtimeKit1"));

    const Threads calls(8, RealtimeWork::Calls), helpers(std::min(processorCount() - 1, 7), RealtimeWork::Helping);
    Threads guests(30, RealtimeWork::Guests);
    EXPECT_TRUE(testing::spinUntil([&] { return kit.favoured.size() == 10 && helpers.areAllIn(kit.favoured); }));
    const auto isGuest = [&](pid_t one) { return std::ranges::count(guests.ids, one) > 0; };
    const auto first = std::ranges::find_if(kit.favoured, isGuest);
    ASSERT_NE(first, kit.favoured.end()) << "comes before the rest of a call";
    guests.leaving = *first;
    kit.favoured.erase(first);
    EXPECT_TRUE(testing::spinUntil([&] { return kit.favoured.size() == 10; })) << "another guest takes the place";
    const Threads microphones(8, RealtimeWork::Sound);
    EXPECT_TRUE(testing::spinUntil([&] { return microphones.areAllIn(kit.favoured); }));

    // One more than there are places, until another program ends.
    const Threads clock(1, RealtimeWork::Sound);
    EXPECT_FALSE(testing::spinUntil([&] { return clock.areAllIn(kit.favoured); }, 300));
    kit.places = 19;
    EXPECT_TRUE(testing::spinUntil([&] { return clock.areAllIn(kit.favoured); }));
    EXPECT_EQ(kit.favoured.size(), 19);

    // As the service does it after the machine has slept.
    const pid_t woken = microphones.ids[0];
    kit.favoured.removeOne(woken);
    setpriority(PRIO_PROCESS, id_t(woken), 1); // nobody here may give it a higher one first
    EXPECT_TRUE(testing::spinUntil([&] { return kit.favoured.contains(woken); }));
    QDBusConnection::disconnectFromBus("desktop");
    bus.kill();
    bus.waitForFinished();
}

TEST(RealtimeKit, ServesSoundAndClocksFirst) {
    QProcess test;
    test.setProcessChannelMode(QProcess::MergedChannels);
    test.start(QCoreApplication::applicationFilePath(),
               {"--gtest_filter=RealtimeKit.DISABLED_*", "--gtest_also_run_disabled_tests"});
    ASSERT_TRUE(test.waitForFinished());
    EXPECT_EQ(test.exitCode(), 0) << test.readAll().toStdString();
}

} // namespace
} // namespace vela
