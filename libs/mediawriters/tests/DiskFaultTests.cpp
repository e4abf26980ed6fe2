// Disks that fill up, fail or hang while a recording runs.
#include "Feed.h"
#include "libs/mediawriters/MovieFileWriter.h"
#include "platform/testing/AllDisks.h"
#include "platform/testing/SilentVolume.h"

#include <QDir>
#include <QFileInfo>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

using namespace vela;
using vela::testing::allDisks;

namespace {

// From now on the open file at `path` behaves like `other`.
void replaceOpenFile(const QString& path, int other) {
    for (const QString& number : QDir("/proc/self/fd").entryList(QDir::Files | QDir::System)) {
        if (QFileInfo("/proc/self/fd/" + number).symLinkTarget() == path) dup2(other, number.toInt());
    }
    close(other);
}

// A terminal whose other side is gone: every write is an input/output error.
int deadDevice() {
    const int far = posix_openpt(O_RDWR | O_NOCTTY);
    grantpt(far), unlockpt(far);
    const int near = open(ptsname(far), O_RDWR | O_NOCTTY);
    close(far);
    return near;
}

// A pipe that is full and that nobody reads until `reader` is closed.
int hangingDevice(int& reader) {
    int ends[2];
    if (pipe(ends) != 0) return -1;
    reader = ends[0];
    fcntl(ends[1], F_SETFL, O_NONBLOCK);
    const QByteArray bytes(4096, 0);
    while (write(ends[1], bytes.constData(), size_t(bytes.size())) > 0) continue;
    fcntl(ends[1], F_SETFL, 0);
    return ends[1];
}

// Rather than fragments.
bool isPlainMovie(const QString& path) {
    const QString boxes = output("ffprobe", {"-v", "trace", path}, QProcess::MergedChannels);
    return boxes.contains("type:'moov'") && !boxes.contains("type:'moof'");
}

struct Recording {
    explicit Recording(const QString& path)
        : writer(*NMMOAVFoundationURLWriter::create(Granted<QUrl>::ofProgram(QUrl::fromLocalFile(path)))) {
        writer->setDelegate(listener, {});
        writer->setVideoFormatDescription(videoFormat(fourCharCode("mp4v")));
        writer->setAudioFormatDescription(aac());
        feed.isNoisy = true;
    }
    // Like an output: never waits for the writer.
    void feedUntilError() {
        for (int i = 0; i < 20000 && listener->all().isEmpty(); ++i) {
            writer->appendSampleBuffer(feed.picture());
            writer->appendSampleBuffer(feed.sound());
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }

    const std::shared_ptr<Listener> listener = std::make_shared<Listener>();
    const Ref<NMMOAVFoundationURLWriter> writer;
    Feed feed;
};

} // namespace

TEST(DiskFault, EndsTheRecordingOnceAndKeepsWhatWasWritten) {
    signal(SIGPIPE, SIG_IGN);
    int reader = -1;
    const struct {
        const char* name;
        std::function<int()> device;
        const char* text;
    } cases[] = {{"full.mov", [] { return open("/dev/full", O_RDWR); }, "is full"},
                 {"gone.mov", deadDevice, "Is it still connected?"},
                 {"hangs.mp4", [&] { return hangingDevice(reader); }, "does not answer"}};
    QTemporaryDir folder;
    for (const auto& [name, device, text] : cases) {
        SCOPED_TRACE(name);
        const QString path = folder.filePath(name);
        Recording recording(path);
        ASSERT_TRUE(start(*recording.writer));
        recording.feed.to(*recording.writer, 300);
        ASSERT_TRUE(eventually([&] { return shortestTrack(path) > 8.8; }));
        recording.writer->setPatience(Seconds(300));
        replaceOpenFile(path, device());
        if (reader >= 0) {
            EXPECT_TRUE(eventually([&] {
                recording.feed.to(*recording.writer, 30);
                const auto& told = recording.writer->statisticsDictionary();
                return told.NSUIntergerForKey(MovieFileWriter::secondsWaitingForDisk) > 5;
            }));
            recording.writer->setPatience(Seconds(2));
        }
        recording.feedUntilError();

        const auto late = recording.feed.sound();
        recording.writer->appendSampleBuffer(late);
        EXPECT_EQ(late.use_count(), 1); // nothing piles up
        EXPECT_FALSE(finish(*recording.writer));
        if (reader >= 0) close(std::exchange(reader, -1));

        ASSERT_EQ(recording.listener->all().size(), 1);
        const QString message = recording.listener->all().first().localizedDescription();
        EXPECT_TRUE(message.contains(text)) << qPrintable(message);
        const Events events = eventsIn(path);
        EXPECT_GE(events.flashes.size(), 4); // one in two seconds
        EXPECT_GE(events.beeps.size(), 4);
    }
}

TEST(DiskFault, ADiskThatHangsAsTheFileIsMadeEndsTheStartAndKeepsNoFile) {
    const vela::testing::SilentVolume disk;
    if (!disk.isMounted()) GTEST_SKIP() << "no such volumes here";
    std::optional<Recording> recording(std::in_place, disk.path("late.mov"));
    recording->writer->setPatience(Seconds(1));
    disk.stop();
    const auto started = start(*recording->writer);
    EXPECT_TRUE(started.error().is(PosixErrorDomain, EIO)) << qPrintable(started.error().localizedDescription());
    disk.goOn();
    const Weak<NMMOWriter> writer = recording->writer;
    recording.reset();
    EXPECT_TRUE(eventually([&] { return writer.expired(); })); // and with it the work on the disk
    EXPECT_FALSE(QFileInfo::exists(disk.nearPath("late.mov")));
}

TEST(DiskFault, AFullDiskLeavesAPlainMovieUpToThere) {
    QTemporaryDir folder;
    const QString path = folder.filePath("full.mov");
    Recording recording(path);
    ASSERT_TRUE(start(*recording.writer));
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit limit{2'000'000, before.rlim_max};
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &limit);
    for (int i = 0; i < 100 && recording.listener->all().isEmpty(); ++i) recording.feed.to(*recording.writer, 30);
    EXPECT_FALSE(finish(*recording.writer));
    setrlimit(RLIMIT_FSIZE, &before);

    EXPECT_EQ(recording.listener->all().size(), 1);
    EXPECT_EQ(recording.listener->written, QFileInfo(path).size());
    EXPECT_TRUE(eventually([&] { return isPlainMovie(path); }));
    const Events events = eventsIn(path);
    EXPECT_GT(events.flashes.size(), 1);
    EXPECT_NEAR(double(events.beeps.size()), double(events.flashes.size()), 1);
}

TEST(DiskFault, AFileThatGetsTooLargeForItsDiskEndsInTime) {
    QTemporaryDir folder;
    const QString path = folder.filePath("large.mov");
    Recording recording(path);
    recording.writer->setLargestSize(100'000);
    ASSERT_TRUE(start(*recording.writer));
    recording.feedUntilError();
    recording.feed.to(*recording.writer, 300); // until its output has another file
    EXPECT_TRUE(finish(*recording.writer));
    ASSERT_EQ(recording.listener->all().size(), 1);
    EXPECT_TRUE(recording.listener->all().first().is(PosixErrorDomain, EFBIG));
    EXPECT_TRUE(isPlainMovie(path));
    const double given = recording.feed.frameDuration.seconds() * double(recording.feed.frames);
    EXPECT_NEAR(shortestTrack(path), given, 3); // which are fed in a tenth of a second
}

TEST(DiskFault, ARecordingEndsWholeWhileThereIsStillSomeRoom) {
    QTemporaryDir folder;
    const QString path = folder.filePath("last.mov");
    Recording recording(path);
    recording.writer->setLeastRoom(INT64_MAX);
    ASSERT_TRUE(start(*recording.writer));
    recording.feedUntilError();
    EXPECT_TRUE(finish(*recording.writer));
    ASSERT_EQ(recording.listener->all().size(), 1);
    EXPECT_TRUE(recording.listener->all().first().is(PosixErrorDomain, ENOSPC));
    EXPECT_TRUE(isPlainMovie(path));
}

// What it could not take any more would be missing between this file and the next.
TEST(DiskFault, ARecordingLosesNothingWhenItsDiskGetsFull) {
    const QTemporaryDir disk;
    if (QProcess::execute("mount", {"-t", "tmpfs", "-o", "size=32m", "stick", disk.path()}) != 0)
        GTEST_SKIP() << "no such volumes here";
    const Token unmounted([&] { QProcess::execute("umount", {"-l", disk.path()}); });
    const QString path = disk.filePath("last.mov");
    Recording recording(path);
    ASSERT_TRUE(start(*recording.writer));
    recording.feedUntilError();
    recording.feed.to(*recording.writer, 300); // until its output has another file
    EXPECT_TRUE(finish(*recording.writer));
    ASSERT_EQ(recording.listener->all().size(), 1);
    EXPECT_TRUE(recording.listener->all().first().is(PosixErrorDomain, ENOSPC));
    EXPECT_TRUE(isPlainMovie(path));
    const double given = recording.feed.frameDuration.seconds() * double(recording.feed.frames);
    EXPECT_NEAR(shortestTrack(path), given, 3); // which are fed in a tenth of a second
}

TEST(DiskFault, ADiskThatIsBusyForLongHoldsUpNobody) {
    QTemporaryDir folder;
    for (const int failure : {0, EIO}) {
        SCOPED_TRACE(failure);
        const QString path = folder.filePath(QString::number(failure) + ".mov");
        Recording recording(path);
        recording.writer->setVideoFormatDescription(videoFormat(fourCharCode("avc1")));
        ASSERT_TRUE(start(*recording.writer));
        allDisks.set(true);
        recording.feed.to(*recording.writer, 300);
        std::this_thread::sleep_for(std::chrono::milliseconds(2100)); // now the disk is asked
        recording.feed.to(*recording.writer, 300);
        EXPECT_TRUE(finish(*recording.writer));
        EXPECT_EQ(recording.writer->droppedFramesCount(), 0u);
        EXPECT_EQ(recording.listener->written, QFileInfo(path).size());
        EXPECT_FALSE(isPlainMovie(path)); // should the power fail now, the index may be missing
        EXPECT_EQ(eventsIn(path).flashes.size(), 10);

        allDisks.set(false, failure);
        EXPECT_TRUE(eventually([&] { return isPlainMovie(path) || !recording.listener->all().isEmpty(); }));
        EXPECT_EQ(recording.listener->all().size(), failure != 0);
        EXPECT_EQ(isPlainMovie(path), failure == 0);
        EXPECT_EQ(eventsIn(path).flashes.size(), 10);
        allDisks.set(false);
    }
}
