#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/SealedTexts.h"
#include "platform/data/SecretService.h"
#include "platform/data/Secrets.h"
#include "platform/testing/Testing.h"
#include "platform/testing/UnpackedServers.h"

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/stat.h>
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
    void startKeyRing() {
        keyRing_.setProcessChannelMode(QProcess::MergedChannels);
        Result<void> stored;
        for (int attempt = 0; attempt < 3; ++attempt) {
            keyRing_.start(testing::unpackedFile("usr/bin/gnome-keyring-daemon"),
                           {"--foreground", "--unlock", "--components=secrets", "--control-directory", folder_.path()});
            ASSERT_TRUE(keyRing_.waitForStarted()) << "gnome-keyring-daemon is missing";
            keyRing_.write("password of the key ring");
            keyRing_.closeWriteChannel();
            if (testing::spinUntil([&] { return bool(stored = service_.set("test", "start", "x")); }, 10000)) return;
            stop(keyRing_);
        }
        FAIL() << qPrintable(stored.error().localizedDescription()) << '\n' << keyRing_.readAll().constData();
    }
    static void stop(QProcess& process) {
        process.terminate();
        if (!process.waitForFinished(5000)) process.kill();
        process.waitForFinished();
    }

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
    EXPECT_EQ(*service_.get("stream", "me"), QByteArray("hunter2\0\xff", 9));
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
    EXPECT_EQ(*service_.get("stream", "me"), "last");
    ASSERT_TRUE(secrets.remove("stream", "me"));
    EXPECT_TRUE(isMissing(secrets.get("stream", "me").error()));
    EXPECT_TRUE(isMissing(secrets.remove("stream", "me").error()));
}

} // namespace
} // namespace vela
