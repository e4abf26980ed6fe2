#pragma once

#include "platform/data/Files.h"
#include "platform/data/SecretService.h"
#include "platform/data/Secrets.h"
#include "platform/testing/Testing.h"
#include "platform/testing/UnpackedServers.h"

#include <QProcess>
#include <QTemporaryDir>
#include <QtEndian>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace vela::testing {

// A bus of its own with a key ring on it, for this process and those that it starts.
class KeyRing {
public:
    KeyRing() { start(); }
    ~KeyRing() { stop(); }

    void start() {
        // The system's own settings would start another key ring, one that nobody unlocks.
        ASSERT_TRUE(writeFileAtomically(folder_.filePath("bus.conf"), R"(<busconfig>
            <type>session</type><listen>unix:tmpdir=/tmp</listen><policy context="default">
            <allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy></busconfig>)"));
        bus_.start("dbus-daemon", {"--config-file=" + folder_.filePath("bus.conf"), "--nofork", "--print-address"});
        ASSERT_TRUE(bus_.waitForReadyRead(60000)) << "dbus-daemon is missing";
        qputenv("DBUS_SESSION_BUS_ADDRESS", bus_.readLine().trimmed());
        startDaemon(false);
    }
    // With the bus.
    void stop() {
        end(daemon_);
        end(bus_);
        qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/dev/null");
    }
    // As it is after an automatic log-in.
    void lock() {
        end(daemon_);
        startDaemon(true);
    }
    // It stays on the bus, and answers nobody until it goes on.
    void hang() { ::kill(pid_t(daemon_.processId()), SIGSTOP); }
    void goOn() { ::kill(pid_t(daemon_.processId()), SIGCONT); }
    // As the desktop does it when its user signs in.
    void unlock() {
        sockaddr_un address{AF_UNIX, {}};
        qstrncpy(address.sun_path, folder_.filePath("control").toUtf8(), sizeof address.sun_path);
        const int socket = ::socket(AF_UNIX, SOCK_STREAM, 0);
        ASSERT_EQ(::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        const auto number = [](quint32 value) {
            value = qToBigEndian(value);
            return QByteArray(reinterpret_cast<const char*>(&value), sizeof value);
        };
        const QByteArray request = number(1) + number(quint32(password_.size())) + password_;
        const QByteArray packet = QByteArray(1, '\0') + number(quint32(request.size()) + 4) + request;
        char answer[8] = {1};
        EXPECT_EQ(::send(socket, packet.data(), size_t(packet.size()), 0), packet.size());
        EXPECT_EQ(::recv(socket, answer, sizeof answer, MSG_WAITALL), 8);
        EXPECT_EQ(QByteArray(answer, 8), number(8) + number(0));
        ::close(socket);
    }

private:
    // About one start in a thousand comes to nothing, on a busy machine: the key ring runs, and keeps no secret.
    void startDaemon(bool isLocked) {
        daemon_.setProcessChannelMode(QProcess::MergedChannels);
        QStringList arguments{"--foreground", "--components=secrets", "--control-directory", folder_.path()};
        if (!isLocked) arguments.append("--unlock");
        Result<void> stored;
        for (int attempt = 0; attempt < 3; ++attempt) {
            daemon_.start(unpackedFile("usr/bin/gnome-keyring-daemon"), arguments);
            ASSERT_TRUE(daemon_.waitForStarted()) << "gnome-keyring-daemon is missing";
            if (!isLocked) daemon_.write(password_);
            daemon_.closeWriteChannel();
            const auto runs = [&] {
                stored = SecretService().set({"test", "start"}, "x");
                return isLocked ? stored.error().is(SecretErrorDomain, SecretsLocked) : bool(stored);
            };
            if (spinUntil(runs, 10000)) return;
            end(daemon_);
        }
        FAIL() << qPrintable(stored.error().localizedDescription()) << '\n' << daemon_.readAll().constData();
    }
    static void end(QProcess& process) {
        process.terminate();
        if (!process.waitForFinished(5000)) process.kill();
        process.waitForFinished();
    }

    const QByteArray password_ = "password of the key ring";
    const QTemporaryDir folder_;
    QProcess bus_, daemon_;
};

} // namespace vela::testing
