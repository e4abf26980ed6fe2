#include "Feed.h"
#include "libs/mediawriters/MovieFileWriter.h"
#include "libs/mediawriters/NMMOBandwidthEstimator.h"
#include "libs/mediawriters/NMMOMetadata.h"
#include "libs/mediawriters/NMMOPNGWriter.h"
#include "platform/media/Codecs.h"

#include <QCoreApplication>
#include <QDir>
#include <libavformat/version.h>
#include <unistd.h>

using namespace vela;

namespace {

const auto pcm = AudioStreamDescription::planarFloat(48000, 2);

Ref<NMMOWriter> writerFor(const QString& path) {
    const QUrl url = QUrl::fromLocalFile(path);
    if (path.endsWith(".flv")) return *NMMOFLVWriter::create(url);
    return *NMMOAVFoundationURLWriter::create(Granted<QUrl>::ofProgram(url));
}

VideoEncoderSettings settingsFor(const Feed& feed) {
    VideoEncoderSettings settings;
    settings.averageBitRate = 200'000;
    settings.expectedFrameRate = 1 / feed.frameDuration.seconds();
    return settings;
}

// Every flash and every beep is there, together within one frame.
void expectTogether(const QString& path, const Feed& feed, double late = 0) {
    const Events events = eventsIn(path);
    const int64_t count = (feed.frames + feed.flashEvery / 2 - 1) / feed.flashEvery;
    ASSERT_EQ(events.flashes.size(), count);
    ASSERT_EQ(events.beeps.size(), count);
    const double frame = feed.frameDuration.seconds();
    for (int i = 0; i < count; ++i) {
        EXPECT_NEAR(events.flashes[i], (feed.flashEvery / 2 + i * feed.flashEvery) * frame + late, 0.0015);
        EXPECT_NEAR(events.beeps[i], events.flashes[i], frame);
    }
}

} // namespace

TEST(FileWriter, SoundAndPictureStayTogetherForTenMinutes) {
    QTemporaryDir folder;
    struct {
        const char* name;
        MediaTime duration;
        int rate;
    } cases[] = {{"a.mov", {1001, 30000}, 48000}, {"b.mp4", {1, 60}, 16000}};
    testTogether(cases, [&](const auto& each) {
        const auto& [name, duration, rate] = each;
        SCOPED_TRACE(name);
        Feed feed;
        feed.size = {16, 16};
        feed.frameDuration = duration;
        feed.flashEvery = int(60 / duration.seconds());
        auto writer = writerFor(folder.filePath(name));
        writer->setVideoFormatDescription(videoFormat(fourCharCode("avc1"), feed.size));
        writer->setVideoEncoderSettings(settingsFor(feed));
        writer->setAudioFormatDescription(aac(rate));
        ASSERT_TRUE(start(*writer));
        feed.skipsPictures = true;
        feed.rate = rate;
        feed.to(*writer, int(600 / duration.seconds()));
        ASSERT_TRUE(finish(*writer));
        EXPECT_EQ(writer->droppedFramesCount(), 0u);
        expectTogether(folder.filePath(name), feed);
    });
}

TEST(FileWriter, EachContainerHoldsEachCodecThatItShould) {
    struct {
        const char* name;
        uint32_t video;
        std::shared_ptr<const FormatDescription> audio;
        bool isPossible;
    } cases[] = {
        {"h264.mov", fourCharCode("avc1"), audioFormat(pcm), true},
        {"h264.mp4", fourCharCode("avc1"), aac(), true},
        {"h264.m4v", fourCharCode("avc1"), aac(), true},
        {"hevc.mov", fourCharCode("hvc1"), aac(), true},
        {"hevc.mp4", fourCharCode("hvc1"), aac(), true},
        {"4444.mov", fourCharCode("ap4h"), audioFormat(pcm), true},
        {"hq.mov", fourCharCode("apch"), aac(), true},
        {"422.mov", fourCharCode("apcn"), audioFormat(pcm), true},
        {"lt.mov", fourCharCode("apcs"), aac(44100), true},
        {"mpeg4.mov", fourCharCode("mp4v"), aac(), true},
        {"mpeg4.mp4", fourCharCode("mp4v"), aac(), true},
        {"h264.flv", fourCharCode("avc1"), aac(), true},
        {"silent.mp4", fourCharCode("avc1"), nullptr, true},
        {"sound.m4a", 0, aac(), true},
        {"sound.mov", 0, audioFormat(pcm), true},
        {"pcm.m4a", 0, audioFormat(pcm), LIBAVFORMAT_VERSION_MAJOR > 59},
        {"film.m4a", fourCharCode("avc1"), aac(), false},
        {"prores.mp4", fourCharCode("apcn"), aac(), false},
        {"prores.flv", fourCharCode("apcn"), aac(), false},
        {"alpha.mov", fourCharCode("muxa"), aac(), false}, // no encoder
        {"nothing.mov", 0, nullptr, false},
    };
    QTemporaryDir folder;
    testTogether(cases, [&](const auto& each) {
        const auto& [name, video, audio, isPossible] = each;
        SCOPED_TRACE(name);
        const QString path = folder.filePath(name);
        Feed feed;
        auto listener = std::make_shared<Listener>();
        auto writer = writerFor(path);
        writer->setDelegate(listener, {});
        if (video) writer->setVideoFormatDescription(videoFormat(video));
        writer->setVideoEncoderSettings(settingsFor(feed));
        writer->setAudioFormatDescription(audio);
        const auto started = start(*writer);
        ASSERT_EQ(bool(started), isPossible) << qPrintable(started.error().localizedDescription());
        if (!isPossible) {
            EXPECT_GT(started.error().localizedDescription().size(), 20);
            EXPECT_FALSE(QFile::exists(path));
            return;
        }
        feed.to(*writer, 120);
        ASSERT_TRUE(finish(*writer));
        EXPECT_EQ(listener->written, QFile(path).size());
        if (video && audio)
            expectTogether(path, feed, path.endsWith("flv") ? 0.021 : 0);
        else
            EXPECT_NEAR(output("ffprobe", {"-v", "error", "-show_entries", "format=duration", "-of", "csv=p=0", path})
                            .toDouble(),
                        4.004, 0.05);
    });
}

TEST(FileWriter, TellsWhyItCannotBeginAndTouchesNothing) {
    QTemporaryDir folder;
    const QString taken = folder.filePath("taken.mov"), locked = folder.filePath("locked");
    QFile file(taken);
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("precious") == 8);
    file.close();
    ASSERT_TRUE(QDir().mkdir(locked) && chmod(QFile::encodeName(locked), 0555) == 0);
    const struct {
        QString path;
        const char* text;
        bool asNobody = false;
    } cases[] = {{taken, "already a file"},
                 {locked + "/a.mov", "permission", true},
                 {"/media/gone/a.mov", "Is its disk connected"}};
    for (const auto& [path, text, asNobody] : cases) {
        const bool changesUser = asNobody && geteuid() == 0; // root may write everywhere
        auto writer = writerFor(path);
        writer->setAudioFormatDescription(aac());
        ASSERT_EQ(seteuid(changesUser ? 65534 : geteuid()), 0);
        const auto started = start(*writer);
        ASSERT_EQ(seteuid(changesUser ? 0 : geteuid()), 0);
        EXPECT_TRUE(started.error().localizedDescription().contains(text))
            << qPrintable(started.error().localizedDescription());
    }
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    EXPECT_EQ(file.readAll(), "precious");
    EXPECT_FALSE(NMMOAVFoundationURLWriter::create(Granted<QUrl>::ofProgram(QUrl("https://example.org/a.mov"))));
}

// The other half of the next test: records ten seconds, and waits to be killed.
TEST(FileWriter, DISABLED_RecordsAndWaits) {
    const QString path = qEnvironmentVariable("VELA_RECORD_TO");
    ASSERT_FALSE(path.isEmpty());
    auto writer = writerFor(path);
    writer->setVideoFormatDescription(videoFormat(fourCharCode("avc1")));
    writer->setAudioFormatDescription(aac());
    ASSERT_TRUE(start(*writer));
    Feed feed;
    feed.to(*writer, 299);
    for (;;) std::this_thread::sleep_for(std::chrono::seconds(1));
}

TEST(FileWriter, WhatAKilledProgramLeavesPlaysUpToTheLastSecond) {
    QTemporaryDir folder;
    const QString path = folder.filePath("killed.mov");
    QProcess program;
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("VELA_RECORD_TO", path);
    program.setProcessEnvironment(environment);
    program.start(QCoreApplication::applicationFilePath(),
                  {"--gtest_also_run_disabled_tests", "--gtest_filter=*DISABLED_RecordsAndWaits"});
    EXPECT_TRUE(eventually([&] { return shortestTrack(path) > 8.8; }));
    program.kill();
    program.waitForFinished();
    EXPECT_GE(eventsIn(path).flashes.size(), 4);
}

TEST(FileWriter, ServesOneRunAndAnswersEveryCall) {
    QTemporaryDir folder;
    auto writer = writerFor(folder.filePath("a.m4a"));
    auto metadata = make<NMMOMetadata>();
    metadata->title = QStringLiteral("Evening show");
    writer->setMetadata(metadata);
    writer->setAudioFormatDescription(aac());
    Feed feed;
    writer->appendSampleBuffer(feed.sound()); // not begun: ignored
    ASSERT_TRUE(start(*writer));
    EXPECT_FALSE(start(*writer));
    feed.to(*writer, 60); // pictures without a format are ignored
    EXPECT_TRUE(finish(*writer));
    EXPECT_TRUE(finish(*writer));
    writer->appendSampleBuffer(feed.sound());
    EXPECT_EQ(writer->statisticsDictionary().NSUIntergerForKey("InputFrameRate"), 0u);
    EXPECT_TRUE(output("ffprobe", {"-v", "error", "-show_entries", "format_tags=title", folder.filePath("a.m4a")})
                    .contains("Evening show"));
}

TEST(FileWriter, WritesWhileThereIsNoSound) {
    QTemporaryDir folder;
    auto listener = std::make_shared<Listener>();
    auto writer = writerFor(folder.filePath("a.mov"));
    writer->setDelegate(listener, {});
    writer->setVideoFormatDescription(videoFormat(fourCharCode("apcn")));
    writer->setAudioFormatDescription(audioFormat(pcm));
    ASSERT_TRUE(start(*writer));
    Feed feed;
    for (int i = 0; i < 300; ++i) {
        while (writer->bufferedSampleCount() > 5) std::this_thread::sleep_for(std::chrono::microseconds(200));
        writer->appendSampleBuffer(feed.picture());
    }
    EXPECT_TRUE(eventually([&] { return listener->written > 20000; })); // not all of it waits in memory
    EXPECT_TRUE(finish(*writer));
}

TEST(FileWriter, WritesWhileThereAreNoPictures) {
    QTemporaryDir folder;
    const struct {
        const char* name;
        uint32_t codec;
        int before; // the pictures stay away
    } cases[] = {{"late.mov", fourCharCode("avc1"), 0},
                 {"late.mp4", fourCharCode("hvc1"), 0},
                 {"gap.mov", fourCharCode("apcn"), 100},
                 {"still.mov", fourCharCode("avc1"), 1}};
    testTogether(cases, [&](const auto& each) {
        const auto& [name, codec, before] = each;
        SCOPED_TRACE(name);
        auto listener = std::make_shared<Listener>();
        auto writer = writerFor(folder.filePath(name));
        writer->setDelegate(listener, {});
        writer->setVideoFormatDescription(videoFormat(codec));
        writer->setAudioFormatDescription(aac());
        ASSERT_TRUE(start(*writer));
        Feed feed;
        feed.to(*writer, before);
        while (feed.frames < 1830) {
            feed.frames += 30;
            if (feed.frames > 1830) feed.frames = 1830;
            writer->appendSampleBuffer(feed.sound());
        }
        EXPECT_TRUE(eventually([&] { return listener->written >= 50'000; })); // a minute of sound is not kept in memory
        feed.to(*writer, 90);                                                 // begins with a flash
        ASSERT_TRUE(finish(*writer));

        const Events events = eventsIn(folder.filePath(name));
        EXPECT_EQ(events.beeps.size(), 32);
        ASSERT_GE(events.flashes.size(), 2);
        EXPECT_NEAR(events.flashes[events.flashes.size() - 2], events.beeps[30], feed.frameDuration.seconds());
        EXPECT_NEAR(events.flashes.back(), events.beeps[31], feed.frameDuration.seconds());
    });
}

TEST(FileWriter, GoesOnAfterPicturesWithNoTimeBetweenThem) {
    QTemporaryDir folder;
    auto listener = std::make_shared<Listener>();
    auto writer = writerFor(folder.filePath("a.mov"));
    writer->setDelegate(listener, {});
    writer->setVideoFormatDescription(videoFormat(fourCharCode("avc1")));
    ASSERT_TRUE(start(*writer));
    const MediaTime frame(1, 30);
    for (const MediaTime& time : {MediaTime(0, 1'000'000), {33'333, 1'000'000}, {33'335, 1'000'000}, {1, 10}})
        writer->appendSampleBuffer(SampleBuffer::video(Feed::plain({64, 36}, 0), {frame, time}));
    EXPECT_TRUE(finish(*writer));
    EXPECT_TRUE(listener->all().isEmpty());
    EXPECT_EQ(writer->droppedFramesCount(), 1u);
}

TEST(PngWriter, NumbersItsPictures) {
    QTemporaryDir folder;
    auto writer = make<NMMOPNGWriter>(QUrl::fromLocalFile(folder.filePath("shot.png")));
    Feed feed;
    feed.flashEvery = 2; // every other one
    writer->setVideoFormatDescription(videoFormat(fourCharCode("png ")));
    ASSERT_TRUE(start(*writer));
    feed.to(*writer, 3);
    ASSERT_TRUE(finish(*writer));
    ASSERT_EQ(QDir(folder.path()).entryList(QDir::Files),
              QStringList({"shot-000001.png", "shot-000002.png", "shot-000003.png"}));
    EXPECT_EQ(QImage(folder.filePath("shot-000002.png")).pixel(5, 5), 0xffffffff);
    auto second = make<NMMOPNGWriter>(QUrl::fromLocalFile(folder.filePath("shot.png")));
    second->setVideoFormatDescription(videoFormat(fourCharCode("png ")));
    EXPECT_FALSE(start(*second)); // would overwrite the first
}

TEST(BandwidthEstimator, KnowsWhatIsOfferedForRecording) {
    const auto estimate = &NMMOBandwidthEstimator::videoBitsPerSecondWithCodec;
    for (uint32_t codec : installedVideoEncoders()) EXPECT_GT(estimate(codec, 1920, 1080, {1, 30}), 1'000'000) << codec;
    EXPECT_NEAR(double(estimate(fourCharCode("apcn"), 1920, 1080, {1001, 30000})), 147e6, 2e6);
    EXPECT_EQ(estimate(0, 1920, 1080, {1, 30}), -1);
    EXPECT_EQ(estimate(fourCharCode("avc1"), 1920, 1080, MediaTime::indefinite()), -1);
    EXPECT_EQ(estimate(fourCharCode("avc1"), 1920, 1080, {0, 30}), -1);
}
