// Disks that fill up, fail or hang while a recording runs.
#include "Feed.h"
#include "mediawriters/MovieFileWriter.h"

#include <QDir>
#include <QFileInfo>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

using namespace vela;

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

struct Recording {
    explicit Recording(const QString& path) : writer(*NMMOAVFoundationURLWriter::create(QUrl::fromLocalFile(path))) {
        writer->setDelegate(listener, {});
        writer->setVideoFormatDescription(videoFormat(fourCharCode("mp4v")));
        writer->setAudioFormatDescription(aac());
        writer->setPatience(Seconds(2));
        feed.isNoisy = true;
    }
    // Like an output: never waits for the writer.
    void feedUntilError() {
        for (int i = 0; i < 20000 && listener->all().isEmpty(); ++i) {
            const auto picture = feed.picture(), sound = feed.sound();
            const auto begin = Clock::now();
            writer->appendSampleBuffer(picture);
            writer->appendSampleBuffer(sound);
            longestCall = std::max(longestCall, Clock::now() - begin);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }

    const std::shared_ptr<Listener> listener = std::make_shared<Listener>();
    const Ref<NMMOAVFoundationURLWriter> writer;
    Feed feed;
    Clock::duration longestCall{};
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
        recording.listener->waitForDisk();
        replaceOpenFile(path, device());
        recording.feedUntilError();
        EXPECT_LT(recording.longestCall, std::chrono::seconds(1));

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
    const QString boxes = output("ffprobe", {"-v", "trace", path}, QProcess::MergedChannels);
    EXPECT_TRUE(boxes.contains("type:'moov'"));
    EXPECT_FALSE(boxes.contains("type:'moof'"));
    const Events events = eventsIn(path);
    EXPECT_GT(events.flashes.size(), 1);
    EXPECT_NEAR(double(events.beeps.size()), double(events.flashes.size()), 1);
}
