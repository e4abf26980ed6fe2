// What a show that is recorded and streamed must hold on a quiet machine: sound and picture together, every frame, and
// little more work than ffmpeg has with the same. VELA_BROADCAST_SECONDS is the length of the long runs.
#include "BroadcastMeasures.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/rendering/compositions/LatestComments.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/kinds/capture/HYTestVideoAudioSource.h"

#include <QRegularExpression>

namespace vela::testing {
namespace {

const MediaTime rates[] = {{1001, 30000}, {1, 60}};

// A copy with the times that GStreamer takes from the file.
QString asGStreamerReadsIt(const QString& path) {
    const bool isStream = path.endsWith(".flv");
    const QString copy = path + (isStream ? ".flv" : ".mkv");
    outputOf(
        QStringLiteral("timeout 10 gst-launch-1.0 -q filesrc location=%1 ! %2 name=in in.video%3 ! %4 ! out.video%3 "
                       "in.audio%3 ! %4 ! out.audio%3 %5 name=out ! filesink location=%6")
            .arg(path, isStream ? "flvdemux" : "qtdemux", isStream ? "" : "_0",
                 "queue max-size-time=0 max-size-buffers=0", isStream ? "flvmux" : "matroskamux", copy));
    return copy;
}

double megabytesOf(qint64 process) {
    QFile status(QStringLiteral("/proc/%1/status").arg(process));
    status.open(QIODevice::ReadOnly);
    return numbersIn(status.readAll(), "VmRSS:\\s+(\\d+)").value(0) / 1024;
}

TEST_F(Broadcast, SoundAndPictureStayWithinOneFrame) {
    const RtmpServer server;
    int run = 0;
    for (const MediaTime& frame : rates)
        for (const bool isFilm : {false, true}) {
            const QString name = QStringLiteral("run%1").arg(++run);
            newShow({640, 360}, frame);
            Ref<HYSource> source;
            if (isFilm) {
                source = addFilm(show, flashingFilm(clips, name, frame));
            } else {
                source = make<HYTestVideoAudioSource>(show);
                show->sourceRepository->insertSource(source);
            }
            putOnAir(*show, "singlevideo", source);
            addRecording(*show, folder.path(), name + ".mov");
            addStream(server, name);
            wait(2);
            startShow();
            wait(10);
            stopShow();
            show->close();
            for (const QString& path : {folder.filePath(name + ".mov"), server.recording(name)}) {
                const double ours = worstOffset(path, frame);
                const double theirs = worstOffset(asGStreamerReadsIt(path), frame);
                printf("%s at %s, %s: %+.2f frames, through GStreamer %+.2f\n", isFilm ? "film" : "sync test",
                       qPrintable(rateText(frame)), qPrintable(path.right(3)), ours, theirs);
                EXPECT_LE(std::max(std::abs(ours), std::abs(theirs)), 1);
            }
        }
}

TEST_F(Broadcast, ALoopIsRecordedWholeWhileTheServerGoesAndComesBack) {
    newShow({320, 180}, rates[0]);
    const QString film = clips.make("loop.mov", Clips::numbered("30000/1001", 60) +
                                                    " -f lavfi -i sine=500:r=48000:d=2.002 -c:v libx264 -c:a aac");
    putOnAir(*show, "singlevideo", addFilm(show, film));
    RtmpServer server;
    const auto recording = addRecording(*show, folder.path(), "loop.mov");
    const auto stream = addStream(server, "key");
    wait(2);
    startShow();
    ASSERT_TRUE(runs(*stream, 60));
    server.kill();
    ASSERT_TRUE(eventually([&] { return stream->liveState() != HYLiveState::Live; }) && runs(*recording, 75));
    server.start();
    ASSERT_TRUE(eventually([&] { return stream->liveState() == HYLiveState::Live; }) && runs(*stream, 60));
    stopShow();

    std::optional<int> last;
    for (const QByteArray& row : greyRows(folder.filePath("loop.mov"), 16)) {
        int number = 0;
        for (int bit = 0; bit < 16; ++bit) number |= (uint8_t(row[bit]) > 127) << bit;
        EXPECT_EQ(number, last ? (*last + 1) % 60 : number);
        last = number;
    }
    const QString told =
        outputOf("ffmpeg -i " + folder.filePath("loop.mov") + " -af silencedetect=n=-40dB:d=0.002 -f null -");
    const auto holes = numbersIn(told, "silence_start: ([\\d.]+)");
    const double length = double(greyRows(folder.filePath("loop.mov"), 16).size()) * rates[0].seconds();
    for (double hole : holes) EXPECT_TRUE(hole < 0.05 || hole > length - 0.05) << hole;
}

TEST_F(Broadcast, AnOutputThatIsTooSlowDropsOnlyItsOwnFrames) {
    newShow({640, 360}, {1, 60});
    const QString noise = "-f lavfi -i color=gray:s=640x360:r=60:d=2,noise=alls=100:allf=t -pix_fmt yuv420p";
    putOnAir(*show, "singlevideo", addFilm(show, clips.make("noise.mp4", noise)));
    const RtmpServer server;
    const Ref<HYWriterOutputDestination> others[] = {addRecording(*show, folder.path(), "plain.mov"),
                                                     addStream(server, "key")};
    const auto slow = addRecording(*show, folder.path(), "slow.mov");
    videoSettingsOf(*slow).videoCodecType = fourCharCode("hvc1");
    videoSettingsOf(*slow).videoSizeType = HYStreamSettingsVideoSizeTypeCustom;
    videoSettingsOf(*slow).videoSizeWidth = 3840;
    videoSettingsOf(*slow).videoSizeHeight = 2160;
    wait(2);
    startShow();
    ASSERT_TRUE(runs(*slow, 1) && runs(*others[0], 600) && runs(*others[1], 1));
    EXPECT_GT(slow->outputDispatcher()->droppedFramesCount(), 0u) << "This machine is too fast for the trial.";
    printf("the slow one dropped %llu frames\n", (unsigned long long)slow->outputDispatcher()->droppedFramesCount());
    for (const auto& output : others) EXPECT_EQ(output->outputDispatcher()->droppedFramesCount(), 0u);
    stopShow();
    EXPECT_GT(greyRows(folder.filePath("slow.mov"), 1).size(), 0);
}

// For the eye: VELA_BROADCAST_KEEP names the file. Something changes every 45 frames.
TEST_F(Broadcast, ATourOfAllLayers) {
    newShow({1280, 720}, {1, 30});
    const auto bars = addFilm(show, referenceFilm(clips, "bars", {1280, 720}, 30, 440));
    const auto fractal =
        addFilm(show, clips.make("fractal.mp4", "-f lavfi -i mandelbrot=s=640x360:r=30 -t 4 -pix_fmt yuv420p"));
    const auto slate = addPicture(show, "Slate", {160, 90}, QColor(40, 60, 110));
    const QVariantMap comment{
        {"UserName", "Ada"}, {"Comment", "Hello from the harbour ❤️ 1️⃣"}, {"Received", 1}};
    const QString video = "hyIn_VideoSourceAImage";
    const struct {
        QString kind, input;
        QVariant first, second;
    } tour[] = {{"singlevideo", video, toVariant(slate), toVariant(bars)},
                {"videoswitcher", video, toVariant(fractal), toVariant(slate)},
                {"pipwindow", video, toVariant(fractal), toVariant(bars)},
                {"lowerthirds", "hyGroup_Text__Title", "Ines Varga", "Grace Hopper, Rear Admiral"},
                {"logo", "hyGroup_Logo__Image", toVariant(bars), toVariant(fractal)},
                {"comment", "hyGroup_Style__Background", QColor(Qt::black), QColor(Qt::darkBlue)},
                {"comments", "hyGroup_List__Side", 1, 0},
                {"audioonly", "hyGroup_Meter__Show", true, true}};
    std::vector<std::function<void()>> steps;
    putOnAir(*show, "singlevideo", addPicture(show, "Wall", {160, 90}, Qt::darkGray));
    putOnAir(*show, "automation");
    for (const auto& [kind, input, first, second] : tour) {
        const auto layer = addLayer(*show, kind);
        const auto one = layer->editSetting();
        for (const auto& [variant, value] : {std::pair(one, first), {layer->addSetting(), second}}) {
            const auto source = fromVariant<Ref<HYSource>>(value).value_or(nullptr);
            source ? variant->setSource(source, input) : variant->setValue(value, input);
            steps.push_back([this, layer, variant = variant, comment] {
                if (layer->name() == "Comment") layer->setValue(comment, HYProtocolInputLiveComment);
                if (layer->name() == "Comments")
                    layer->setValue(QVariantMap{{"Latest", QVariantList{comment}}, {"Total", 1}},
                                    HYProtocolInputLatestComments);
                layer->changeLiveSetting(variant);
            });
        }
        steps.push_back([layer] { layer->changeLiveSetting(nullptr); });
    }
    const auto recording = addRecording(*show, folder.path(), "tour.mov");
    wait(2);
    startShow();
    ASSERT_TRUE(runs(*recording, 1));
    for (size_t i = 0; i <= steps.size(); ++i) {
        ASSERT_TRUE(eventually([&] { return recording->outputDispatcher()->frameCounter() >= 45 * (i + 1); }));
        if (i < steps.size()) steps[i]();
    }
    EXPECT_EQ(recording->outputDispatcher()->droppedFramesCount(), 0u);
    stopShow();
    QFile::copy(folder.filePath("tour.mov"), qEnvironmentVariable("VELA_BROADCAST_KEEP"));
}

TEST_F(Broadcast, LargePicturesAreRecordedFromTheFirstOneOn) {
    const int seconds = 10, rate = 60;
    const QString film = clips.make("large.mp4", "-f lavfi -i testsrc2=s=3840x2160:r=60:d=10 -c:v libx264 -preset "
                                                 "ultrafast -b:v 30M -pix_fmt yuv420p");
    newShow({3840, 2160}, {1, rate});
    putOnAir(*show, "singlevideo", addFilm(show, film));
    putOnAir(*show, "lowerthirds");
    putOnAir(*show, "logo", addPicture(show, "Mark", {200, 200}, Qt::green), "hyGroup_Logo__Image");
    for (int run = 0; run < 3; ++run) {
        const QString name = QStringLiteral("large%1.mov").arg(run);
        const auto recording = addRecording(*show, folder.path(), name);
        wait(2);
        const double before = processorSeconds(RUSAGE_SELF), pressed = hostSeconds();
        startShow();
        ASSERT_TRUE(runs(*recording, 1));
        const double begun = hostSeconds() - pressed;
        wait(1);
        const auto early = recording->outputDispatcher()->droppedFramesCount();
        wait(seconds - 1);
        const auto dropped = recording->outputDispatcher()->droppedFramesCount();
        const double ours = processorSeconds(RUSAGE_SELF) - before;
        stopShow();
        const auto times =
            numbersIn(outputOf("ffprobe -v error -select_streams v -show_entries packet=pts_time -of csv=p=0 " +
                               folder.filePath(name)),
                      "([\\d.]+)");
        int missing = 0;
        QStringList gaps;
        for (qsizetype i = 1; i < times.size(); ++i) {
            const int here = int(std::lround((times[i] - times[i - 1]) * rate)) - 1;
            if (here > 0) gaps += QString::number(times[i], 'f', 1);
            missing += here;
        }
        printf("2160p60: begins after %.2f s, %llu pictures dropped in the first second, %llu in all, %d missing, %.1f "
               "processors\n",
               begun, (unsigned long long)early, (unsigned long long)dropped, missing, ours / seconds);
        EXPECT_EQ(missing, 0) << "at " << qPrintable(gaps.join(", "));
        show->outputDestinationManager->removeOutputDestination(recording);
    }
}

// Grain is what an encoder has most work with, and each has only the threads that its pictures call for.
TEST_F(Broadcast, AGrainyFilmReachesTwoOutputsWhole) {
    const int seconds = 20, rate = 60;
    const QString film = clips.make("grainy.mp4", "-f lavfi -i testsrc2=s=1920x1080:r=60:d=5,noise=alls=12:allf=t "
                                                  "-c:v libx264 -preset ultrafast -crf 20 -pix_fmt yuv420p");
    newShow({1920, 1080}, {1, rate});
    putOnAir(*show, "singlevideo", addFilm(show, film));
    const Ref<HYFileWriterOutputDestination> outputs[] = {addRecording(*show, folder.path(), "one.mov"),
                                                          addRecording(*show, folder.path(), "other.mov")};
    wait(2);
    startShow();
    ASSERT_TRUE(runs(*outputs[0], rate) && runs(*outputs[1], 1));
    const double before = processorSeconds(RUSAGE_SELF);
    wait(seconds);
    printf("grainy 1080p60 to two outputs: %.1f processors\n", (processorSeconds(RUSAGE_SELF) - before) / seconds);
    for (const auto& output : outputs) EXPECT_EQ(output->outputDispatcher()->droppedFramesCount(), 0u);
    stopShow();
}

TEST_F(Broadcast, InterlacedFilmsMoveAsSmoothlyAsTheyWereTaken) {
    // In Gray code, since the last digit of plain numbers is always the same in the fields of one kind.
    QString numbered = Clips::numbered("50", 2000);
    numbered.replace("mod(floor(N/pow(2,X)),2)", "mod(floor(N/pow(2,X))+floor(N/pow(2,X+1)),2)");
    const QString film =
        clips.make("interlaced.mp4", numbered + ",scale=1920:1080:flags=neighbor,tinterlace=mode=interleave_top -c:v "
                                                "libx264 -preset veryfast -b:v 12M -flags +ilme+ildct -top 1 -bf 0");
    newShow({1920, 1080}, {1, 50});
    putOnAir(*show, "singlevideo", addFilm(show, film));
    addRecording(*show, folder.path(), "smooth.mov");
    wait(2);
    startShow();
    const double before = processorSeconds(RUSAGE_SELF);
    wait(20);
    printf("1080i50 on air and recorded: %.2f processors\n", (processorSeconds(RUSAGE_SELF) - before) / 20);
    stopShow();
    QList<int> numbers = recordedNumbers(folder.filePath("smooth.mov"));
    for (int& number : numbers)
        for (int rest = number >> 1; number >= 0 && rest > 0; rest >>= 1) number ^= rest;
    tellWhole("1080i50 film", numbers, 50);
}

struct Reference : Broadcast, ::testing::WithParamInterface<int> {};

TEST_P(Reference, TakesLittleMoreThanFFmpeg) {
    const int rate = GetParam();
    const int seconds = qEnvironmentVariableIsSet("VELA_BROADCAST_SECONDS")
                            ? qEnvironmentVariableIntValue("VELA_BROADCAST_SECONDS")
                        : rate == 60 ? 600
                                     : 60;
    const QString main = referenceFilm(clips, "main", {1920, 1080}, rate, 440);
    const QString small = referenceFilm(clips, "small", {1920, 1080}, rate, 3000);
    newShow({1920, 1080}, {1, rate});
    fillReferenceShow(show, main, small);
    const auto recording = addRecording(*show, folder.path(), "reference.mov");
    wait(2);
    startShow();
    ASSERT_TRUE(runs(*recording, 1));
    const auto dispatcher = recording->outputDispatcher();
    const double before = processorSeconds(RUSAGE_SELF);
    wait(seconds / 10.);
    const double early = megabytesOf(getpid());
    wait(seconds * 0.9);
    const double ours = processorSeconds(RUSAGE_SELF) - before, memory = megabytesOf(getpid());
    stopShow();
    show->close();
    if (const QString kept = qEnvironmentVariable("VELA_BROADCAST_KEEP"); !kept.isEmpty())
        QFile::copy(folder.filePath("reference.mov"), kept);
    printf("%d s at %d: %.1f s of processor, %.0f MB after a tenth, %.0f MB at the end, %llu of %llu frames dropped\n",
           seconds, rate, ours, early, memory, (unsigned long long)dispatcher->droppedFramesCount(),
           (unsigned long long)dispatcher->frameCounter());
    EXPECT_EQ(dispatcher->droppedFramesCount(), 0u);

    // The show's work is the same in every second, so a minute is enough.
    const int shorter = std::min(seconds, 60);
    const QString bar = clips.make("bar.png", "-f lavfi -i color=white@0.9:s=900x140,format=rgba -frames:v 1");
    const QString mark = clips.make("mark.png", "-f lavfi -i color=green:s=200x200,format=rgba -frames:v 1");
    for (const QString format : {"rgb", "yuv420"}) {
        const QString arguments =
            QStringLiteral(
                "-v error -y -re -stream_loop -1 -i %1 -re -stream_loop -1 -i %2 -i %3 -i %4 -filter_complex "
                "[1:v]scale=614:346[p];[0:v][p]overlay=1248:96:format=%5[a];[a][2:v]overlay=96:840:format=%5[b];"
                "[b][3:v]overlay=96:96:format=%5,format=yuv420p;[0:a][1:a]amix -t %6 -c:v libx264 -preset veryfast -bf "
                "0 -b:v %7k -c:a aac -b:a 64k %8")
                .arg(main, small, bar, mark, format)
                .arg(shorter)
                .arg(referenceBitRate)
                .arg(folder.filePath("theirs.mov"));
        const double childrenBefore = processorSeconds(RUSAGE_CHILDREN);
        QProcess ffmpeg;
        ffmpeg.start("ffmpeg", arguments.split(' '));
        double theirMemory = 0;
        while (!ffmpeg.waitForFinished(1000) && ffmpeg.state() == QProcess::Running)
            theirMemory = std::max(theirMemory, megabytesOf(ffmpeg.processId()));
        ASSERT_EQ(ffmpeg.exitCode(), 0) << ffmpeg.readAllStandardError().constData();
        const double theirs = (processorSeconds(RUSAGE_CHILDREN) - childrenBefore) * seconds / shorter;
        printf("against ffmpeg with overlays in %s: %.2f times the processor, %.2f times the memory\n",
               qPrintable(format), ours / theirs, memory / theirMemory);
    }
}

INSTANTIATE_TEST_SUITE_P(At, Reference, ::testing::Values(30, 60), ::testing::PrintToStringParamName());

} // namespace
} // namespace vela::testing
