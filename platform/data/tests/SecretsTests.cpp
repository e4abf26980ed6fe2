#include "EarlierSeal.h"
#include "KeyRing.h"

#include "platform/data/Folders.h"
#include "platform/data/SealedTexts.h"
#include "platform/object/NotificationCenter.h"

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <csignal>
#include <sys/stat.h>
#include <sys/wait.h>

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

// A file says which key has sealed it, and nothing else of what the user keeps.
TEST(SealedTexts, GetNoSecretThatTheyName) {
    ASSERT_TRUE(Secrets::shared().set("remote control", "me", "hunter2"));
    const QVariantList names{QStringList{"http://stranger.test", "remote control", "me"}};
    const QString base64 = QString::fromLatin1(writeJson(names)->toBase64());
    for (const QString& text : {"older:" + base64, "me:" + base64, "remote control:" + base64})
        EXPECT_EQ(SealedTexts().open(text), QVariantMap()) << qPrintable(text);
}

struct SecretServiceTest : ::testing::Test {
    testing::KeyRing keyRing;
    SecretService service;
};

TEST_F(SecretServiceTest, HoldsTheSecretsWhileItIsThere) {
    Secrets& secrets = Secrets::shared();
    const QString place = applicationSupportFolder() + "/Secrets";
    EXPECT_TRUE(isMissing(secrets.get("stream", "me").error()));
    ASSERT_TRUE(secrets.set("stream", "me", "before"));
    ASSERT_TRUE(secrets.set("stream", "me", QByteArray("hunter2\0\xff", 9)));
    EXPECT_EQ(*service.get({"stream", "me"}), QByteArray("hunter2\0\xff", 9));
    EXPECT_EQ(*secrets.get("stream", "me"), QByteArray("hunter2\0\xff", 9));
    EXPECT_TRUE(isMissing(Secrets::inFolder(place)->get("stream", "me").error()));
    EXPECT_TRUE(isMissing(secrets.get("stream", "you").error()));

    // The bus dies: this process goes on, knows that there is a secret, and keeps new ones in the file.
    keyRing.stop();
    EXPECT_TRUE(secrets.get("stream", "me").error().is(SecretErrorDomain, SecretsNotAvailable));
    EXPECT_TRUE(secrets.remove("stream", "me").error().is(SecretErrorDomain, SecretsNotAvailable));
    EXPECT_TRUE(isMissing(secrets.get("stream", "you").error()));
    ASSERT_TRUE(secrets.set("stream", "me", "later"));
    EXPECT_EQ(*secrets.get("stream", "me"), "later");
    EXPECT_EQ(*Secrets::inFolder(place)->get("stream", "me"), "later");

    // When the place is there again, what came later still counts, and moves over with the next change.
    keyRing.start();
    EXPECT_EQ(*secrets.get("stream", "me"), "later");
    ASSERT_TRUE(secrets.set("stream", "me", "last"));
    EXPECT_EQ(*service.get({"stream", "me"}), "last");
    ASSERT_TRUE(secrets.remove("stream", "me"));
    EXPECT_TRUE(isMissing(secrets.get("stream", "me").error()));
    EXPECT_TRUE(isMissing(secrets.remove("stream", "me").error()));

    // Nothing tells any more what it holds; yet what is new doesn't hide that.
    ASSERT_TRUE(secrets.set("stream", "me", "old"));
    ASSERT_TRUE(removeItem(place));
    EXPECT_EQ(*secrets.get("stream", "me"), "old");
    keyRing.stop();
    EXPECT_TRUE(secrets.get("stream", "me").error().is(SecretErrorDomain, SecretsNotAvailable)) << "it was noted again";
    ASSERT_TRUE(removeItem(place));
    EXPECT_TRUE(isMissing(secrets.get("stream", "me").error()));
    ASSERT_TRUE(secrets.set("stream", "me", "new"));
    EXPECT_EQ(*secrets.get("stream", "me"), "new");
    keyRing.start();
    const SecretReading both = secrets.read("stream", "me");
    EXPECT_EQ(both.stored(), "old");
    EXPECT_EQ(both.later(), "new");
}

TEST_F(SecretServiceTest, WhatIsLockedStaysAndWhatIsNewJoinsIt) {
    Secrets& secrets = Secrets::shared();
    const auto isLocked = [](const Error& error) { return error.is(SecretErrorDomain, SecretsLocked); };
    for (const char* account : {"me", "you"}) ASSERT_TRUE(secrets.set("ring", account, "old"));
    const testing::EarlierSeal earlier;
    ASSERT_TRUE(earlier.storeKey());
    keyRing.lock();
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
    const QString old = earlier.seal({{"key", "old"}, {"password", "old"}});
    EXPECT_EQ(texts.open(old), QVariantMap());
    EXPECT_TRUE(texts.isLocked());
    EXPECT_EQ(texts.seal({}), old);
    const QString sealed = texts.seal({{"key", "new"}});
    EXPECT_EQ(SealedTexts().open(sealed), (QVariantMap{{"key", "new"}}));

    keyRing.unlock();
    ASSERT_TRUE(testing::spinUntil([&] { return openings > 0; }, 20000));
    EXPECT_EQ(*secrets.get("ring", "you"), "old");
    const SecretReading both = secrets.read("ring", "me");
    EXPECT_FALSE(both.obstacle());
    EXPECT_EQ(both.stored(), "old");
    EXPECT_EQ(both.later(), "new");
    ASSERT_TRUE(secrets.write(both, "joined"));
    EXPECT_EQ(*service.get({"ring", "me"}), "joined");
    EXPECT_FALSE(secrets.read("ring", "me").later());

    const QVariantMap all{{"key", "new"}, {"password", "old"}};
    EXPECT_EQ(texts.open(sealed), all);
    EXPECT_FALSE(texts.obstacle());
    EXPECT_EQ(SealedTexts().open(texts.seal(all)), all);
}

TEST_F(SecretServiceTest, HoldsUpNobodyWhileItHangs) {
    Secrets& secrets = Secrets::shared();
    ASSERT_TRUE(secrets.set("hanging", "me", "old"));
    std::atomic<int> openings = 0;
    const Token token = NotificationCenter::shared().observe(SecretsDidOpenNotification, [&](auto&) { ++openings; });
    keyRing.hang();
    QElapsedTimer waiting;
    waiting.start();
    for (const char* account : {"me", "nobody", "me", "nobody", "me"})
        EXPECT_TRUE(secrets.read("hanging", account).obstacle().is(PosixErrorDomain, ETIMEDOUT)) << account;
    EXPECT_LT(waiting.elapsed(), 10000) << "only the first waits, for 3 s";
    keyRing.goOn();
    ASSERT_TRUE(testing::spinUntil([&] { return openings > 0; }, 30000));
    EXPECT_EQ(secrets.get("hanging", "me").valueOr("none"), "old");
    EXPECT_TRUE(isMissing(secrets.get("hanging", "nobody").error()));
}

} // namespace
} // namespace vela
