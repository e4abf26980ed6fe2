#include "Received.h"
#include "platform/capture/portal/PipeWireReader.h"
#include "platform/capture/portal/PortalScreens.h"

#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusVirtualObject>
#include <QProcess>
#include <QTemporaryDir>
#include <QUuid>
#include <cmath>
#include <gtest/gtest.h>
#include <spa/param/video/format-utils.h>
#include <spa/pod/filter.h>

namespace vela {

// As the portal describes it.
struct SharedStream {
    uint node = 0;
    QVariantMap properties;
};
QDBusArgument& operator<<(QDBusArgument& argument, const SharedStream& stream) {
    argument.beginStructure();
    argument << stream.node << stream.properties;
    argument.endStructure();
    return argument;
}
const QDBusArgument& operator>>(const QDBusArgument& argument, SharedStream&) {
    return argument;
}

namespace {

// A desktop that agrees to all, and can be locked. It has no pictures, so each stream fails when it begins.
class LockableDesktop : public QDBusVirtualObject {
public:
    explicit LockableDesktop(const QDBusConnection& bus) : bus_(bus) {}

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection&) override {
        const QString member = message.member();
        const QVariantList arguments = message.arguments();
        if (member == u"Get") {
            const QVariant value = arguments.last() == "LockedHint"             ? QVariant(isLocked)
                                   : arguments.last() == "AvailableSourceTypes" ? QVariant(uint(kinds))
                                                                                : QVariant(uint(2));
            return bus_.send(message.createReply(QVariant::fromValue(QDBusVariant(value))));
        }
        if (member == u"OpenPipeWireRemote") return bus_.send(message.createErrorReply("none", "none"));
        const auto options = qdbus_cast<QVariantMap>(arguments.last());
        const QString client = message.service().mid(1).replace('.', '_'), root = "/org/freedesktop/portal/desktop/";
        const QString request = root + "request/" + client + '/' + options.value("handle_token").toString();
        bus_.send(message.createReply(QVariant::fromValue(QDBusObjectPath(request))));
        QVariantMap results;
        if (member == u"CreateSession") {
            session_ = root + "session/" + client;
            results.insert("session_handle", session_);
        } else if (member == u"SelectSources") {
            tokens += options.value("restore_token").toString();
        } else {
            given += QUuid::createUuid().toString(QUuid::WithoutBraces);
            results = {{"restore_token", given.last()},
                       {"streams", QVariant::fromValue(QList<SharedStream>{SharedStream{7}})}};
        }
        tell(request, "Request", "Response", {uint(0), results});
        if (member == u"Start") tell(session_, "Session", "Closed", {QVariantMap()});
        return true;
    }

    std::atomic<bool> isLocked = false;
    std::atomic<uint> kinds = PortalSession::Monitor | PortalSession::Window;
    QStringList tokens, given; // asked with, and for the next time

private:
    void tell(const QString& path, const QString& interface, const QString& name, const QVariantList& arguments) {
        auto signal = QDBusMessage::createSignal(path, "org.freedesktop.portal." + interface, name);
        signal.setArguments(arguments);
        bus_.send(signal);
    }

    QDBusConnection bus_;
    QString session_;
};

// In a process of its own, since a process finds its buses only once.
TEST(PortalScreens, DISABLED_ShareAgainWhatTheyDidBeforeTheDesktopWasLocked) {
    qDBusRegisterMetaType<SharedStream>();
    qDBusRegisterMetaType<QList<SharedStream>>();
    const QTemporaryDir folder;
    const QString address = "unix:path=" + folder.filePath("bus");
    QProcess daemon;
    daemon.start("dbus-daemon", {"--session", "--nofork", "--print-address", "--address=" + address});
    ASSERT_TRUE(daemon.waitForStarted() && daemon.waitForReadyRead());
    for (const char* name : {"DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"}) qputenv(name, address.toUtf8());
    auto bus = QDBusConnection::connectToBus(address, "desktop");
    LockableDesktop desktop(bus);
    ASSERT_TRUE(bus.registerVirtualObject("/org/freedesktop", &desktop, QDBusConnection::SubPath));
    for (const char* name : {"org.freedesktop.portal.Desktop", "org.freedesktop.login1"})
        ASSERT_TRUE(bus.registerService(name));

    testing::Received received;
    desktop.isLocked = true;
    const Token stream = std::make_shared<PortalScreens>()->captureDisplay({.choice = "a"}, received.receiver());
    EXPECT_TRUE(received.awaitFault(CaptureFault::Missing)) << "nobody knows why there is no picture";
    EXPECT_FALSE(received.await([&] { return !desktop.tokens.isEmpty(); }, 4000)) << "asked behind the lock";
    desktop.isLocked = false;
    ASSERT_TRUE(received.await([&] { return !desktop.given.isEmpty(); }));
    desktop.isLocked = true; // which has ended the stream
    EXPECT_FALSE(received.await([&] { return desktop.tokens.size() > 1; }, 4000));
    desktop.isLocked = false;
    ASSERT_TRUE(received.await([&] { return desktop.tokens.size() > 1; }));
    EXPECT_EQ(desktop.tokens, (QStringList{"", desktop.given.first()}));
    EXPECT_TRUE(received.awaitFault(CaptureFault::Refused)) << "nobody has locked it, so the user has stopped sharing";

    // Sway's does as if it had shared the window.
    desktop.kinds = PortalSession::Monitor;
    const qsizetype asked = desktop.tokens.size();
    testing::Received ofWindow;
    const Token window = std::make_shared<PortalScreens>()->captureWindow({.choice = "b"}, ofWindow.receiver());
    EXPECT_TRUE(ofWindow.awaitFault(CaptureFault::Failed));
    EXPECT_EQ(desktop.tokens.size(), asked) << "the whole screen would go on air";
    QDBusConnection::disconnectFromBus("desktop");
    daemon.kill();
    daemon.waitForFinished();
}

TEST(PortalScreens, ShareAgainWhatTheyDidBeforeTheDesktopWasLocked) {
    QProcess test;
    test.setProcessChannelMode(QProcess::MergedChannels);
    test.start(QCoreApplication::applicationFilePath(),
               {"--gtest_filter=PortalScreens.DISABLED_*", "--gtest_also_run_disabled_tests"});
    ASSERT_TRUE(test.waitForFinished(120'000));
    EXPECT_EQ(test.exitCode(), 0) << test.readAll().toStdString();
}

// A desktop offers the pace of its screen, and leaves out each picture that comes too early for what was agreed.
TEST(PipeWireReader, GetsNoFewerThanSixtyPicturesASecondOfAFasterScreen) {
    for (const int pace : {60, 75, 100, 120, 144, 165, 240, 360}) {
        uint8_t memory[4096];
        spa_pod_builder builder{memory, sizeof memory};
        const spa_fraction slowest{1, 1}, fastest{uint32_t(pace), 1};
        const auto* offer = static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat, SPA_FORMAT_VIDEO_maxFramerate,
            SPA_POD_CHOICE_RANGE_Fraction(&fastest, &slowest, &fastest)));
        spa_pod* agreed = nullptr;
        ASSERT_GE(spa_pod_filter(&builder, &agreed, offer, PipeWireReader::wish(builder)), 0);
        const spa_pod_prop* rate = spa_pod_find_prop(agreed, nullptr, SPA_FORMAT_VIDEO_maxFramerate);
        ASSERT_TRUE(rate);
        uint32_t count = 0, choice = 0;
        const auto* most =
            static_cast<const spa_fraction*>(SPA_POD_BODY(spa_pod_get_values(&rate->value, &count, &choice)));
        const double refreshes = std::ceil(double(pace) * most->denom / most->num); // from one picture to the next
        EXPECT_GE(pace / refreshes, 60) << pace;
    }
}

} // namespace
} // namespace vela
