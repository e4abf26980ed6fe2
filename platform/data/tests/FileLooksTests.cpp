#include "platform/data/FileLooks.h"

#include "platform/data/FolderWatcher.h"
#include "platform/data/SilentFiles.h"
#include "platform/testing/SilentVolume.h"
#include "platform/testing/Testing.h"
#include "platform/threads/HostClock.h"

#include <QDir>
#include <QFile>
#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

double secondsFor(const Block& block) {
    const double start = hostSeconds();
    block();
    return hostSeconds() - start;
}

TEST(FileLooks, TellWhatIsThere) {
    const QTemporaryDir folder;
    QFile(folder.filePath("file")).open(QIODevice::WriteOnly);
    ASSERT_TRUE(QFile::link(folder.filePath("file"), folder.filePath("link")));
    ASSERT_TRUE(QFile::link(folder.filePath("circle"), folder.filePath("circle")));
    const std::pair<QString, FilePresence> cases[] = {
        {folder.filePath("file"), FilePresence::There},      {folder.path(), FilePresence::There},
        {folder.filePath("link"), FilePresence::There},      {folder.filePath("none"), FilePresence::Missing},
        {folder.filePath("circle"), FilePresence::Missing},  {QString(), FilePresence::Missing},
        {QStringLiteral("/dev/null"), FilePresence::Missing}};
    for (const auto& [path, presence] : cases)
        EXPECT_EQ(presenceOfFile(path, Seconds(60)), presence) << qPrintable(path);
}

TEST(FileLooks, NobodyWaitsLongForASilentVolume) {
    testing::SilentVolume volume;
    if (!volume.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    const QTemporaryDir folder;
    const QString file = volume.path("here"), link = folder.filePath("link");
    ASSERT_TRUE(QFile::link(file, link));
    EXPECT_EQ(presenceOfFile(link, Seconds(60)), FilePresence::There);

    volume.stop();
    EXPECT_EQ(presenceOfFile(link), FilePresence::Silent) << "also right after it has answered";
    EXPECT_LT(secondsFor([&] {
                  for (int time = 0; time < 100; ++time) EXPECT_EQ(presenceOfFile(file), FilePresence::Silent);
              }),
              50 * briefPatience.count()); // only the first one waits
    EXPECT_EQ(presenceOfFile(folder.path(), Seconds(60)), FilePresence::There);

    std::optional<qint64> late;
    const auto size = [file] { return QFile(file).size(); };
    EXPECT_EQ(lookAtFile(file, briefPatience, size, [&](qint64 size) { late = size; }), std::nullopt);
    EXPECT_FALSE(testing::spinUntil([&] { return late.has_value(); }, 100));
    volume.goOn();
    EXPECT_TRUE(testing::spinUntil([&] { return late.has_value(); }));
    EXPECT_EQ(late, 0);
    EXPECT_EQ(presenceOfFile(file, Seconds(60)), FilePresence::There);
}

TEST(FileLooks, AreGivenSomethingForLateAnswersByTheMainThread) {
    const auto lookInATurn = [](const std::function<void(FilePresence)>& late) {
        bool isOver = false;
        Queue::main().async([&] {
            presenceOfFile(QDir::tempPath(), briefPatience, late);
            isOver = true;
        });
        ASSERT_TRUE(testing::spinUntil([&] { return isOver; }));
    };
    lookInATurn([](FilePresence) {});
    EXPECT_DEATH(lookInATurn({}), "AreGivenSomething.* wants more patience than the main thread has");
}

TEST(FileLooks, AWatchedFolderThatIsSilentHoldsUpNoOtherWatcher) {
    testing::SilentVolume volume;
    if (!volume.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    const QTemporaryDir folder;
    std::atomic<int> changes = 0;
    auto gone = FolderWatcher::watch(folder.path(), [] {});
    volume.stop();
    std::unique_ptr<FolderWatcher> silent;
    std::thread caller([&] { silent = FolderWatcher::watch(QFileInfo(volume.path("here")).path(), [] {}); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    const auto watcher = FolderWatcher::watch(folder.path(), [&] { ++changes; });
    gone.reset();
    QFile(folder.filePath("file")).open(QIODevice::WriteOnly);
    EXPECT_TRUE(testing::spinUntil([&] { return changes > 0; }));
    volume.goOn();
    caller.join();
    EXPECT_TRUE(silent);
}

// Shares lie in folders of other disks, and GNOME shows all of them in one mount. What they lie in goes on to answer.
TEST(FileLooks, AVolumeIsSilentWhateverItLiesIn) {
    const testing::SilentVolume disk, share({}, QFileInfo(disk.path("here")).path()),
        desktop({"-o", "subtype=gvfsd-fuse", "--resolve-symlinks", "--multithreaded"});
    if (!disk.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    ASSERT_TRUE(share.isMounted() && desktop.isMounted());
    ASSERT_TRUE(QFile::link(QFileInfo(share.path("here")).path(), desktop.nearPath("smb-share:server=nas")));
    const QString files[] = {share.path("here"), desktop.path("smb-share:server=nas/here")};
    for (const QString& file : files) EXPECT_EQ(presenceOfFile(file, Seconds(60)), FilePresence::There);
    share.stop();
    for (const QString& file : files) {
        SCOPED_TRACE(qPrintable(file));
        EXPECT_TRUE(testing::spinUntil([&] { return isSilentFile(file); }));
        EXPECT_LT(secondsFor([&] { EXPECT_EQ(presenceOfFile(file), FilePresence::Silent); }), 0.5);
    }
    for (const auto* other : {&disk, &desktop})
        EXPECT_EQ(presenceOfFile(other->path("here"), Seconds(60)), FilePresence::There);

    // The administrator mounts it anew, while the old one still hangs.
    const QString folder = QFileInfo(files[0]).path();
    QProcess::execute("umount", {"-l", folder});
    QProcess server;
    server.start("bindfs", {"-f", "--no-allow-other", QFileInfo(share.nearPath("here")).path(), folder});
    EXPECT_TRUE(testing::spinUntil([&] { return presenceOfFile(files[0]) == FilePresence::There; }));
    QProcess::execute("umount", {"-l", folder});
    server.waitForFinished();
}

// It tells its size from memory.
TEST(FileLooks, ADiskThatHasToWakeUpHoldsUpTheMainThreadOnce) {
    const testing::SilentVolume sleeping, disk({"--resolve-symlinks", "--multithreaded"});
    if (!disk.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    ASSERT_TRUE(QFile::link(sleeping.path("here"), disk.nearPath("film")));
    const QString film = disk.path("film");
    ASSERT_EQ(presenceOfFile(film, Seconds(60)), FilePresence::There);
    sleeping.stop();
    EXPECT_LT(secondsFor([&] { EXPECT_EQ(presenceOfFile(film), FilePresence::Silent); }), 2);
    EXPECT_LT(secondsFor([&] {
                  for (int i = 0; i < 10; ++i) EXPECT_EQ(presenceOfFile(film), FilePresence::Silent);
              }),
              2);
    const auto isNextThere = [&] { return presenceOfFile(disk.path("here")) == FilePresence::There; };
    EXPECT_TRUE(testing::spinUntil(isNextThere, 2000)) << "from memory";
    EXPECT_FALSE(isSilentFile(film)) << "who writes there goes on";
    const auto noWaiting = keepQtFromSilentFiles();
    const std::jthread wakingUp([&sleeping] {
        std::this_thread::sleep_for(std::chrono::seconds(1));
        sleeping.goOn();
    });
    EXPECT_TRUE(QFileInfo::exists(film)) << "another file would be written in its place";
    EXPECT_TRUE(testing::spinUntil([&] { return presenceOfFile(film) == FilePresence::There; }));
}

// As a file panel does, in which the user goes where they like.
TEST(FileLooks, QtWaitsForNoSilentVolume) {
    testing::SilentVolume volume;
    if (!volume.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    const auto noWaiting = keepQtFromSilentFiles();
    const QString path = volume.path("here"), folder = QFileInfo(path).path();
    const auto finds = [&] { return QFileInfo::exists(path) && QDir(folder).entryList(QDir::Files).contains("here"); };
    EXPECT_TRUE(testing::spinUntil(finds));

    volume.stop(); // right after it has answered
    QFile file(path);
    EXPECT_LT(secondsFor([&] {
                  EXPECT_FALSE(finds());
                  EXPECT_FALSE(file.open(QIODevice::ReadOnly));
                  EXPECT_TRUE(QDir(folder).entryList().isEmpty());
                  EXPECT_EQ(QDir(folder + "/..").entryList(QDir::Files), QStringList());
                  EXPECT_EQ(QDir(QFileInfo(folder).path()).entryList(QDir::AllDirs | QDir::NoDotAndDotDot),
                            QStringList{"content"});
              }),
              50 * briefPatience.count());
    EXPECT_EQ(file.errorString(), "The disk of the file doesn't answer.");
    EXPECT_EQ(QFileInfo(path).absolutePath(), folder);
    EXPECT_EQ(QFileInfo(path).fileName(), "here");
    volume.goOn();
    EXPECT_TRUE(testing::spinUntil(finds));

    QProcess::execute("umount", {"-l", folder}); // the next look reads the table of mounts anew
    EXPECT_EQ(presenceOfFile(path), FilePresence::Missing);
}

// As over a mobile line. A file panel would show empty folders, and names that are taken would be free.
TEST(FileLooks, QtFindsWhatLiesOnASlowShare) {
    testing::SilentVolume share;
    if (!share.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    const auto noWaiting = keepQtFromSilentFiles();
    const QString path = share.path("here"), folder = QFileInfo(path).path();
    const std::jthread line([&share](const std::stop_token& isOver) {
        while (!isOver.stop_requested())
            for (const bool answers : {false, true}) {
                answers ? share.goOn() : share.stop();
                std::this_thread::sleep_for(std::chrono::milliseconds(answers ? 50 : 300));
            }
    });
    for (int time = 0; time < 5; ++time) {
        std::this_thread::sleep_for(std::chrono::milliseconds(110));
        EXPECT_TRUE(QFileInfo::exists(path));
        EXPECT_TRUE(QDir(folder).entryList(QDir::Files).contains("here"));
    }
}

} // namespace
} // namespace vela
