#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/SealedTexts.h"
#include "platform/data/SecretService.h"
#include "platform/data/Secrets.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"
#include "platform/testing/UnpackedServers.h"

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QtEndian>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

namespace vela {
namespace {

bool isMissing(const Error& error) {
    return error.is(SecretErrorDomain, SecretNotFound);
}

TEST(SecretFile, KeepsSecretsFromOthersAndApart) {
    const QTemporaryDir folder;
    const QString place = folder.filePath("support/Secrets");
    const auto secrets = Secrets::inFolder(place);
    EXPECT_TRUE(isMissing(secrets->get("stream", "me").error()));
    EXPECT_TRUE(isMissing(secrets->remove("stream", "me").error()));
    const QByteArray secret("hunter2\0\xff", 9);
    ASSERT_TRUE(secrets->set("stream", "me", "before"));
    ASSERT_TRUE(secrets->set("stream", "me", secret));
    ASSERT_TRUE(secrets->set("stream", "you", ""));
    EXPECT_EQ(secrets->get("stream", "me").valueOr("none"), secret);
    EXPECT_EQ(Secrets::inFolder(place)->get("stream", "you").valueOr("none"), "");

    struct stat status;
    ::stat(place.toUtf8(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0700u);
    for (const QString& name : QDir(place).entryList(QDir::Files | QDir::Hidden)) {
        ::stat((place + '/' + name).toUtf8(), &status);
        EXPECT_EQ(status.st_mode & 0777, 0600u) << qPrintable(name);
        const QByteArray content = *readFile(place + '/' + name);
        for (const char* text : {"hunter2", "stream", "me"})
            EXPECT_FALSE(content.contains(text) && strlen(text) > 2) << text;
    }
    ASSERT_TRUE(secrets->remove("stream", "me"));
    EXPECT_TRUE(isMissing(secrets->get("stream", "me").error()));
}

TEST(SecretFile, TellsDamageFromAbsence) {
    const QTemporaryDir folder;
    const auto secrets = Secrets::inFolder(folder.path());
    ASSERT_TRUE(secrets->set("a", "b", "hunter2"));
    QByteArray file = *readFile(folder.filePath("secrets"));
    file[file.size() - 1] = char(file.back() ^ 1);
    ASSERT_TRUE(writeFileAtomically(folder.filePath("secrets"), file));
    const Error error = secrets->get("a", "b").error();
    EXPECT_TRUE(error.is(SecretErrorDomain, SecretsDamaged));
    EXPECT_FALSE(error.localizedDescription().contains("hunter2"));
    ASSERT_TRUE(secrets->set("a", "c", "new")); // the old ones are lost, yet the user can go on
    EXPECT_EQ(*secrets->get("a", "c"), "new");
    EXPECT_EQ(*readFile(folder.filePath("secrets.damaged")), file);
    ASSERT_TRUE(QFile::remove(folder.filePath("key")));
    EXPECT_TRUE(secrets->get("a", "c").error().is(SecretErrorDomain, SecretsDamaged));
}

TEST(SecretFile, SurvivesAKillDuringWriting) {
    const QTemporaryDir folder;
    const auto secrets = Secrets::inFolder(folder.path());
    for (int round = 0; round < 20; ++round) {
        const pid_t child = ::fork();
        if (child == 0)
            for (int i = 0;; ++i)
                if (!secrets->set("a", QString::number(i % 3), QByteArray(2000, 'x'))) ::_exit(1);
        ::usleep(unsigned(1000 + 1500 * round));
        ::kill(child, SIGKILL);
        int status = 0;
        ::waitpid(child, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));
        const auto secret = secrets->get("a", "0");
        EXPECT_TRUE(secret ? secret->size() == 2000 : isMissing(secret.error()))
            << qPrintable(secret.error().localizedDescription());
    }
}

TEST(SealedTexts, AreReadableHereOnlyAndStayAsTheyAreUntilTheyChange) {
    SealedTexts first, second;
    EXPECT_EQ(first.seal({{"key", ""}}), "");
    const QString sealed = first.seal({{"key", "hunter2"}, {"none", ""}}, "rtmp://h");
    EXPECT_EQ(first.seal({{"key", "hunter2"}}, "rtmp://h"), sealed);
    EXPECT_EQ(second.open(sealed, "rtmp://h"), (QVariantMap{{"key", "hunter2"}}));
    EXPECT_EQ(second.seal({{"key", "hunter2"}}, "rtmp://h"), sealed);
    EXPECT_NE(second.seal({{"key", "hunter3"}}, "rtmp://h"), sealed);
    EXPECT_EQ(first.seal({{"key", "a"}}).size(), first.seal({{"key", "much longer"}}).size());

    const QString ofAnotherUser = "0123" + sealed;
    QString changed = sealed;
    changed[changed.size() - 9] = changed[changed.size() - 9] == 'A' ? 'B' : 'A';
    for (const QString& foreign : {ofAnotherUser, changed, QString("nonsense")}) {
        EXPECT_EQ(second.open(foreign, "rtmp://h"), QVariantMap());
        EXPECT_EQ(second.seal({}, "rtmp://h"), foreign);
    }
    EXPECT_EQ(second.open(sealed, "rtmp://other"), QVariantMap());
}

// A bus of its own with a key ring on it.
class SecretServiceTest : public ::testing::Test {
protected:
    void SetUp() override {
        // The system's own settings would start another key ring, one that nobody unlocks.
        ASSERT_TRUE(writeFileAtomically(folder_.filePath("bus.conf"), R"(<busconfig>
            <type>session</type><listen>unix:tmpdir=/tmp</listen><policy context="default">
            <allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy></busconfig>)"));
        bus_.start("dbus-daemon", {"--config-file=" + folder_.filePath("bus.conf"), "--nofork", "--print-address"});
        ASSERT_TRUE(bus_.waitForReadyRead(10000)) << "dbus-daemon is missing";
        qputenv("DBUS_SESSION_BUS_ADDRESS", bus_.readLine().trimmed());
        startKeyRing();
    }
    void TearDown() override {
        stop(keyRing_);
        stop(bus_);
        qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/dev/null");
    }
    // About one start in a thousand comes to nothing, on a busy machine: the key ring runs, and keeps no secret.
    void startKeyRing(bool isLocked = false) {
        keyRing_.setProcessChannelMode(QProcess::MergedChannels);
        QStringList arguments{"--foreground", "--components=secrets", "--control-directory", folder_.path()};
        if (!isLocked) arguments.append("--unlock");
        Result<void> stored;
        for (int attempt = 0; attempt < 3; ++attempt) {
            keyRing_.start(testing::unpackedFile("usr/bin/gnome-keyring-daemon"), arguments);
            ASSERT_TRUE(keyRing_.waitForStarted()) << "gnome-keyring-daemon is missing";
            if (!isLocked) keyRing_.write(password);
            keyRing_.closeWriteChannel();
            const auto runs = [&] {
                stored = service_.set({"test", "start"}, "x");
                return isLocked ? stored.error().is(SecretErrorDomain, SecretsLocked) : bool(stored);
            };
            if (testing::spinUntil(runs, 10000)) return;
            stop(keyRing_);
        }
        FAIL() << qPrintable(stored.error().localizedDescription()) << '\n' << keyRing_.readAll().constData();
    }
    // As the desktop does it when its user signs in.
    void unlockKeyRing() {
        sockaddr_un address{AF_UNIX, {}};
        qstrncpy(address.sun_path, folder_.filePath("control").toUtf8(), sizeof address.sun_path);
        const int socket = ::socket(AF_UNIX, SOCK_STREAM, 0);
        ASSERT_EQ(::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        const auto number = [](quint32 value) {
            value = qToBigEndian(value);
            return QByteArray(reinterpret_cast<const char*>(&value), sizeof value);
        };
        const QByteArray request = number(1) + number(quint32(password.size())) + password;
        const QByteArray packet = QByteArray(1, '\0') + number(quint32(request.size()) + 4) + request;
        char answer[8] = {1};
        EXPECT_EQ(::send(socket, packet.data(), size_t(packet.size()), 0), packet.size());
        EXPECT_EQ(::recv(socket, answer, sizeof answer, MSG_WAITALL), 8);
        EXPECT_EQ(QByteArray(answer, 8), number(8) + number(0));
        ::close(socket);
    }
    static void stop(QProcess& process) {
        process.terminate();
        if (!process.waitForFinished(5000)) process.kill();
        process.waitForFinished();
    }

    const QByteArray password = "password of the key ring";
    const QTemporaryDir folder_;
    QProcess bus_, keyRing_;
    SecretService service_;
};

TEST_F(SecretServiceTest, HoldsTheSecretsWhileItIsThere) {
    Secrets& secrets = Secrets::shared();
    const QString place = applicationSupportFolder() + "/Secrets";
    EXPECT_TRUE(isMissing(secrets.get("stream", "me").error()));
    ASSERT_TRUE(secrets.set("stream", "me", "before"));
    ASSERT_TRUE(secrets.set("stream", "me", QByteArray("hunter2\0\xff", 9)));
    EXPECT_EQ(*service_.get({"stream", "me"}), QByteArray("hunter2\0\xff", 9));
    EXPECT_EQ(*secrets.get("stream", "me"), QByteArray("hunter2\0\xff", 9));
    EXPECT_TRUE(isMissing(Secrets::inFolder(place)->get("stream", "me").error()));
    EXPECT_TRUE(isMissing(secrets.get("stream", "you").error()));

    // The bus dies: this process goes on, knows that there is a secret, and keeps new ones in the file.
    stop(keyRing_);
    stop(bus_);
    EXPECT_TRUE(secrets.get("stream", "me").error().is(SecretErrorDomain, SecretsNotAvailable));
    EXPECT_TRUE(secrets.remove("stream", "me").error().is(SecretErrorDomain, SecretsNotAvailable));
    EXPECT_TRUE(isMissing(secrets.get("stream", "you").error()));
    ASSERT_TRUE(secrets.set("stream", "me", "later"));
    EXPECT_EQ(*secrets.get("stream", "me"), "later");
    EXPECT_EQ(*Secrets::inFolder(place)->get("stream", "me"), "later");

    // When the place is there again, what came later still counts, and moves over with the next change.
    SetUp();
    EXPECT_EQ(*secrets.get("stream", "me"), "later");
    ASSERT_TRUE(secrets.set("stream", "me", "last"));
    EXPECT_EQ(*service_.get({"stream", "me"}), "last");
    ASSERT_TRUE(secrets.remove("stream", "me"));
    EXPECT_TRUE(isMissing(secrets.get("stream", "me").error()));
    EXPECT_TRUE(isMissing(secrets.remove("stream", "me").error()));

    // Nothing tells any more what it holds; yet what is new doesn't hide that.
    ASSERT_TRUE(secrets.set("stream", "me", "old"));
    ASSERT_TRUE(removeItem(place));
    EXPECT_EQ(*secrets.get("stream", "me"), "old");
    stop(keyRing_);
    stop(bus_);
    EXPECT_TRUE(secrets.get("stream", "me").error().is(SecretErrorDomain, SecretsNotAvailable)) << "it was noted again";
    ASSERT_TRUE(removeItem(place));
    EXPECT_TRUE(isMissing(secrets.get("stream", "me").error()));
    ASSERT_TRUE(secrets.set("stream", "me", "new"));
    EXPECT_EQ(*secrets.get("stream", "me"), "new");
    SetUp();
    const SecretReading both = secrets.read("stream", "me");
    EXPECT_EQ(both.stored(), "old");
    EXPECT_EQ(both.later(), "new");
}

TEST_F(SecretServiceTest, WhatIsLockedStaysAndWhatIsNewJoinsIt) {
    Secrets& secrets = Secrets::shared();
    const auto isLocked = [](const Error& error) { return error.is(SecretErrorDomain, SecretsLocked); };
    for (const char* account : {"me", "you", "key", "password"}) ASSERT_TRUE(secrets.set("ring", account, "old"));
    stop(keyRing_);
    startKeyRing(true);
    std::atomic<int> openings = 0;
    const Token token = NotificationCenter::shared().observe(SecretsDidOpenNotification, [&](auto&) { ++openings; });

    EXPECT_TRUE(isLocked(secrets.get("ring", "me").error()));
    EXPECT_TRUE(isLocked(secrets.remove("ring", "me").error()));
    EXPECT_TRUE(isMissing(secrets.get("ring", "nobody").error()));
    ASSERT_TRUE(secrets.set("ring", "me", "new"));
    ASSERT_TRUE(secrets.set("ring", "nobody", "new"));
    EXPECT_EQ(*secrets.get("ring", "me"), "new");
    EXPECT_TRUE(isLocked(secrets.read("ring", "me").obstacle()));

    // One seal for two texts, of which the user types one anew.
    SealedTexts texts;
    const QString older = SealedTexts::standingFor({{"key", "ring", "key"}, {"password", "ring", "password"}});
    EXPECT_EQ(texts.open(older), QVariantMap());
    EXPECT_TRUE(texts.isLocked());
    EXPECT_EQ(texts.seal({}), older);
    const QString sealed = texts.seal({{"key", "new"}});
    EXPECT_EQ(SealedTexts().open(sealed), (QVariantMap{{"key", "new"}}));

    unlockKeyRing();
    ASSERT_TRUE(testing::spinUntil([&] { return openings > 0; }, 20000));
    EXPECT_EQ(*secrets.get("ring", "you"), "old");
    const SecretReading both = secrets.read("ring", "me");
    EXPECT_FALSE(both.obstacle());
    EXPECT_EQ(both.stored(), "old");
    EXPECT_EQ(both.later(), "new");
    ASSERT_TRUE(secrets.write(both, "joined"));
    EXPECT_EQ(*service_.get({"ring", "me"}), "joined");
    EXPECT_FALSE(secrets.read("ring", "me").later());

    const QVariantMap all{{"key", "new"}, {"password", "old"}};
    EXPECT_EQ(texts.open(sealed), all);
    EXPECT_FALSE(texts.obstacle());
    const QString whole = texts.seal(all);
    EXPECT_FALSE(whole.contains(' '));
    EXPECT_EQ(SealedTexts().open(whole), all);
}

} // namespace
} // namespace vela
