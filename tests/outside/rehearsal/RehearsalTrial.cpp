// An evening on air: the real program runs a show while one thing after the other happens to it.
//
//     VELA_REHEARSAL_SECONDS  how long; without it a short one in which no timing is judged
//     VELA_REHEARSAL_SEED     what happens
//     VELA_REHEARSAL_PROGRAM  another build of it, such as one with a sanitizer
//     VELA_REHEARSAL_FOLDER   where the log, the deeds and the recordings stay
//     VELA_REHEARSAL_OTHER_COMPUTER  what runs a command on another computer, which then has an NDI camera
#include "MachineLoad.h"
#include "Operator.h"
#include "RecordingJudge.h"

#include "../../broadcast/Broadcast.h"
#include "app/kinds/devices/sources/HYDeviceVideoSource.h"
#include "app/kinds/devices/sources/HYFakeDeviceSource.h"
#include "app/kinds/network/HYRTSPSource.h"
#include "libs/social/SocialReading.h"
#include "platform/data/SealedTexts.h"
#include "platform/data/tests/KeyRing.h"
#include "platform/testing/VirtualDesktop.h"
#include "platform/threads/HostClock.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QRegularExpression>
#include <QThread>
#include <random>

namespace vela::testing {
namespace {

// A stream that is on all evening. Its key lies in a key ring that is locked at first, and the graphics card that
// encodes it fails in the middle.
struct Stream {
    const QString key = "evening";
    KeyRing keyRing;
    RtmpServer server;

    explicit Stream(const QString& folder) : fault_(folder + "/card") {
        const QString drivers = QCoreApplication::applicationDirPath() + "/../lib";
        EXPECT_TRUE(QFile::exists(drivers + "/velacast_drv_video.so")) << "vela_test_card is not built";
        qputenv("LIBVA_DRIVERS_PATH", drivers.toUtf8());
        qputenv("LIBVA_DRIVER_NAME", "velacast");
        qputenv("VELA_TEST_CARD", fault_.toUtf8());
    }
    void failCard(unsigned seed) const {
        const char* const faults[] = {"refuses", "hangs", "dies"};
        EXPECT_TRUE(writeFileAtomically(fault_, faults[seed % std::size(faults)]));
    }

private:
    const QString fault_;
};

// What happens once, after that share of the evening.
struct Event {
    double at;
    const char* what;
    std::function<void()> happens;
};

struct Rehearsal : Broadcast {
    const int seconds = qEnvironmentVariableIntValue("VELA_REHEARSAL_SECONDS");
    const bool isWhole = seconds > 0;
    const QDir place{qEnvironmentVariable("VELA_REHEARSAL_FOLDER", folder.path())};
    const VirtualDesktop desktop;
    Surroundings surroundings{clips};
    const SilentVolume slowDisk{{"--write-rate=100k", "--read-rate=2M"}}; // for the show that is prepared meanwhile
    std::optional<Stream> stream;

    // Into a quarter of the picture.
    void putInCorner(const Ref<HYSource>& source, double x, double y) {
        const auto layer = putOnAir(*show, "pipwindow", source);
        const QVariantMap corner{{"hyGroup_Window__X_TypeNembaX", x}, {"hyGroup_Window__Y_TypeNembaY", y},
                                 {"hyGroup_Window__Width", 25},       {"hyGroup_Window__Corners", 0},
                                 {"hyGroup_Frame__Border", 0},        {"hyGroup_Frame__Shadow", 0}};
        for (const auto& [key, value] : corner.asKeyValueRange()) layer->editSetting()->setValue(value, key);
        layer->changeLiveSetting(layer->editSetting());
    }
    // What is judged lies on top.
    QString storeShow() {
        isWhole ? newShow({1280, 720}, {1, RecordingJudge::rate}) : newShow({640, 360}, {1, RecordingJudge::rate});
        const auto addFile = [&](const QString& path) {
            return show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(path),
                                                                     HYFileReferenceModeAbsolutePath);
        };
        show->sourceRepository->insertSource(
            HYFakeDeviceSource::withFileReference(show, addFile(clips.path("feed.mp4"))));
        const auto camera = make<HYRTSPSource>(show);
        camera->rtspURL = QStringLiteral("rtsp://ada:s3cret@127.0.0.1:%1/camera").arg(surroundings.rtspPort);
        show->sourceRepository->insertSource(camera);
        putOnAir(*show, "singlevideo", addFilm(show, clips.path("feed.mp4")));
        // Is copied by each save on another disk.
        if (isWhole) {
            const auto large = addFile(
                clips.make("long.avi", "-f lavfi -i testsrc2=s=1280x720:r=30:d=30 -c:v rawvideo -pix_fmt yuv420p"));
            large->referenceMode = HYFileReferenceModeCopiedIntoDocument;
            show->sourceRepository->insertSource(HYMoviePlayerSource::withFileReference(show, large));
        }
        if (const QString name = surroundings.cameraName(); !name.isEmpty()) {
            const auto far = make<HYDeviceVideoSource>(show);
            far->videoDeviceChoice = {{"uniqueID", name}, {"name", name}, {"modelUniqueID", "NDI® Source"}};
            show->sourceRepository->insertSource(far);
            putInCorner(far, 0.75, -0.75);
        }
        putInCorner(addFilm(show, clips.make("counter.mov", RecordingJudge::film())), -0.75, 0.75);
        if (stream) addStream(stream->server, stream->key);
        const auto recording = addRecording(*show, place.path(), "evening.mov");
        static_cast<HYRecordSettings&>(*recording->settings()).streamAdvancedSettings->audioDataSettings->audioCodec =
            HYAudioEncoderSettings::linearPCM;
        endTurn();
        const QString package = place.filePath("Evening.hyshow");
        EXPECT_TRUE(vela::storeShow(show, QUrl::fromLocalFile(package), HYDocument::SaveTo));
        show->close();
        return package;
    }
    void TearDown() override {
        QFile log(place.filePath("home/log"));
        if (HasFailure() && log.open(QFile::ReadOnly)) qInfo("%s", log.readAll().right(8000).constData());
        Broadcast::TearDown();
    }
};

// At rest, after all that was added has gone.
void expectFlat(const QList<SteeredProgram::Holdings>& rests) {
    if (rests.size() < 6) return; // it is still warming up
    // Something may still be ending at one of them, but not at three in a row.
    const auto leastUntil = [&](qsizetype end) {
        auto least = rests[end - 1];
        for (const auto& each : rests.sliced(end - 3, 2))
            least = {std::min(least.megabytes, each.megabytes), std::min(least.threads, each.threads),
                     std::min(least.descriptors, each.descriptors)};
        return least;
    };
    // Half an hour is long enough for it: memory grows by a half in the first 15 minutes, and then stays.
    const auto early = leastUntil(rests.size() / 2 + 1), late = leastUntil(rests.size());
    EXPECT_LT(late.megabytes, early.megabytes * 1.1 + 20);
    EXPECT_LE(late.threads, early.threads + 3);
    EXPECT_LE(late.descriptors, early.descriptors + 5);
}

// What the log complains of without a reason that lies in the evening itself.
QStringList unexplained(const QStringList& log) {
    static const QRegularExpression complaint("error|fail|warning|cannot|could not|can't|crash|exception",
                                              QRegularExpression::CaseInsensitiveOption),
        explained("Connection refused|was lost|Cannot reach the server" // of servers that were ended
                  "|server 127.0.0.1:\\d+ does not answer"              // of one behind a line that paused
                  "|hangs up at once"                                   // of one that ended behind the line
                  "|Error getting default device"                       // of the sound server that was ended
                  "|Port \\d+ is in use"                                // two sources listen at it
                  "|does not play on these channels"                    // two outputs want them
                  "|refuses the stream.*not in use"                     // two outputs publish under one key
                  "|Can't capture from .*(NDI|NDI \\d+|Stage)\\)"       // NDI senders that were ended, also our own
                  "|Not currently active"                               // stopped before it had begun
                  "|filling audio buffer with silence"                  // a sender that pauses, or a busy machine
                  "|set_realtime|Internet|No Video Encoder for 'muxa'"  // what this machine lacks
                  "|The main thread was busy"                           // names types, and tells of the machine
                  "|\\] (Trouble|Over): "                               // what the operator reads, too
                  "|Application init");                                 // names its steps
    QStringList lines;
    for (const QString& line : log)
        if (line.contains(complaint) && !line.contains(explained)) lines.append(line);
    return lines;
}

TEST_F(Rehearsal, KeepsPictureAndSoundWhateverHappens) {
    const unsigned seed = qEnvironmentVariableIsSet("VELA_REHEARSAL_SEED")
                              ? qEnvironmentVariable("VELA_REHEARSAL_SEED").toUInt()
                              : std::random_device()();
    qInfo("VELA_REHEARSAL_SEED=%u", seed);
    ASSERT_TRUE(place.mkpath("Tomorrow"));
    ASSERT_FALSE(place.exists("evening.mov")) << "of another evening, which would be judged in place of this one";
    if (isWhole) stream.emplace(place.path());
    const QString package = storeShow();
    if (isWhole) {
        ASSERT_TRUE(copyItem(qEnvironmentVariable("VELA_SOURCE_DIR") + "/resources/Templates/Blank.hyshow",
                             slowDisk.nearPath("Tomorrow.hyshow")));
        EXPECT_TRUE(SealedTexts::settle());
        stream->keyRing.lock();
    }
    QImage picture(640, 360, QImage::Format_RGB32);
    picture.fill(Qt::darkCyan);
    ASSERT_TRUE(picture.save(place.filePath("picture.png")));

    SteeredProgram program(place.filePath("home"), package, {{"NDIStandIn", surroundings.cameraName().isEmpty()}});
    ASSERT_TRUE(program.isRunning());
    const auto becomes = [&](const QString& path, const char* attribute, const QVariant& value) {
        return spinUntil(
            [&] {
                QThread::msleep(50);
                return program.attribute(path, attribute) == value;
            },
            60'000);
    };
    const auto goLive = [&](const QString& output) {
        program.ask(output + "/setLive", "POST");
        return becomes(output, "live-state", "live");
    };
    QString recording, streaming;
    for (const QString& path : program.pathsIn("/output-destinations"))
        (program.attribute(path, "output-destination-type").toString().endsWith("fileRecording") ? recording
                                                                                                 : streaming) = path;
    MachineLoad load(program.processId());
    bool usesCard = false;
    QThread::sleep(5); // the films begin
    if (isWhole) {
        const QVariant trouble = program.attribute(streaming, "troubles").toList().value(0);
        EXPECT_EQ(textAt(trouble, {"text"}).toStdString(), "The stream key is locked in the desktop's key ring");
        // No card is tried while anything is on air, and one that is too slow is left out.
        const auto answersWith = [settings = place.filePath("home/config/com.nemba.velaCast.plist")](const char* text) {
            return readFile(settings).valueOr({}).contains(text);
        };
        spinUntil([&] { return answersWith("passed") || answersWith("was too slow"); }, 60'000);
        usesCard = answersWith("passed");
        const QString excuse = load.excuseAt(hostSeconds() - 1);
        EXPECT_TRUE(usesCard || !excuse.isEmpty()) << "The graphics card was found too slow.";
        if (!usesCard) qInfo("The graphics card is left out: %s", qPrintable(excuse));
    }
    ASSERT_TRUE(goLive(recording));
    const double begin = hostSeconds();
    double streamBegin = begin;

    QStringList films{clips.path("feed.mp4")};
    if (isWhole && !surroundings.sharedFilm().isEmpty()) films.append(surroundings.sharedFilm());
    const QTemporaryDir memory("/dev/shm/velaRehearsal-XXXXXX");
    Operator user(program, surroundings, films, place.path(), isWhole ? memory.path() : QString(), seed);
    std::optional<SteeredShow> tomorrow;
    std::optional<Operator> colleague;
    std::deque<Event> events;
    if (isWhole) {
        tomorrow.emplace(program.open(slowDisk.path("Tomorrow.hyshow")));
        colleague.emplace(*tomorrow, surroundings, films, place.filePath("Tomorrow"), QString(), seed);
        events = {{0.1, "the key ring is unlocked, and the stream begins",
                   [&] {
                       stream->keyRing.unlock();
                       EXPECT_TRUE(becomes(streaming, "is-ready", true));
                       EXPECT_TRUE(goLive(streaming));
                       streamBegin = hostSeconds();
                   }},
                  {0.4, "the graphics card fails", [&] { stream->failCard(seed); }}};
    }
    QList<SteeredProgram::Holdings> rests;
    const double length = isWhole ? seconds : 15, end = hostSeconds() + length;
    while (hostSeconds() < end && program.isRunning()) {
        user.setTheStage();
        for (const double until = std::min(end, hostSeconds() + 90); hostSeconds() < until && program.isRunning();) {
            for (; !events.empty() && hostSeconds() > end - length * (1 - events.front().at); events.pop_front()) {
                qInfo("%.0f s: %s", hostSeconds() - begin, events.front().what);
                events.front().happens();
            }
            user.doSomething();
            if (colleague) colleague->prepareSomething();
            QThread::msleep(isWhole ? 700 : 200);
        }
        user.clearTheStage();
        if (colleague) colleague->clearTheStage();
        QThread::sleep(isWhole ? 12 : 1); // threads without work stay for ten
        rests.append(program.holdings());
        const auto [megabytes, threads, descriptors] = rests.last();
        qInfo("%.0f s: at rest %.0f MB, %d threads, %d descriptors; %s", hostSeconds() - begin, megabytes, threads,
              descriptors, qPrintable(load.sinceLastTime()));
    }
    qInfo("All the time: %s", qPrintable(load.sinceBegin()));
    if (isWhole) {
        EXPECT_TRUE(events.empty());
        // What is saved last reaches the slow disk, too.
        const QFileInfo stored(slowDisk.nearPath("Tomorrow.hyshow/Document.plist"));
        const auto before = QDateTime::currentDateTime();
        tomorrow->ask("/layers", "POST", {{"layerType", "com.nemba.marbeck.layer.lowerthirds"}});
        tomorrow->press("ctrl+s");
        EXPECT_TRUE(spinUntil([&] { return QFileInfo(stored.filePath()).lastModified() > before; }, 60'000));
        program.ask(streaming + "/setOff", "POST");
        EXPECT_TRUE(becomes(streaming, "live-state", "preview"));
    }
    EXPECT_EQ(program.quit().toStdString(), "");

    expectFlat(rests);
    EXPECT_EQ(unexplained(program.logLines()).join('\n').toStdString(), "");
    const QString recorded = place.filePath("evening.mov");
    const RecordingJudge judge(recorded);
    EXPECT_GT(judge.duration(), isWhole ? seconds : 5);
    if (!isWhole) {
        EXPECT_EQ(judge.faultsOfPictures(false).join('\n').toStdString(), "");
        return;
    }
    // Tells of all faults; those for which there is no excuse are the program's.
    const auto expectNone = [](const char* where, const QStringList& faults, const auto& excuseAt) {
        int count = 0;
        for (const QString& fault : faults) {
            const QString excuse = excuseAt(fault.section(' ', 0, 0).toDouble());
            count += excuse.isEmpty();
            if (count < 50)
                qInfo("%s, %s%s", where, qPrintable(fault), qPrintable(excuse.isEmpty() ? "" : ": " + excuse));
        }
        EXPECT_EQ(count, 0) << where;
    };
    const auto busy = [&](double time) { return load.excuseAt(begin + time); };
    expectNone("pictures", judge.faultsOfPictures(true), busy);
    expectNone("sound", RecordingJudge::faultsOfSound(recorded), busy);
    if (!surroundings.cameraName().isEmpty())
        expectNone("NDI camera", judge.pausesOfCamera(), [&](double time) {
            return surroundings.isCameraExcused(begin + time) ? "it was away" : busy(time);
        });
    const QString sent = place.filePath("stream.flv");
    EXPECT_TRUE(QFile::rename(stream->server.recording(stream->key), sent));
    const RecordingJudge streamed(sent);
    EXPECT_GT(streamed.duration(), seconds * 0.85);
    expectNone("stream", streamed.pausesOfFilm(), [&](double time) { return load.excuseAt(streamBegin + time); });
    if (!usesCard) return;
    // It did its work until it failed.
    QFile file(sent);
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    const QByteArrayView content(file.map(0, file.size()), file.size());
    EXPECT_GT(content.count("velaCastTestCard"), seconds / 10);
    EXPECT_LT(content.lastIndexOf("velaCastTestCard"), content.size() * 0.6);
}

} // namespace
} // namespace vela::testing
