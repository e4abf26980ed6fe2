// An evening on air: the real program runs a show while one thing after the other happens to it.
//
//     VELA_REHEARSAL_SECONDS  how long; without it a short one in which no timing is judged
//     VELA_REHEARSAL_SEED     what happens
//     VELA_REHEARSAL_PROGRAM  another build of it, such as one with a sanitizer
//     VELA_REHEARSAL_FOLDER   where the log, the deeds and the recordings stay
#include "Operator.h"
#include "RecordingJudge.h"

#include "../../broadcast/Broadcast.h"
#include "app/kinds/devices/sources/HYFakeDeviceSource.h"
#include "app/kinds/network/HYRTSPSource.h"
#include "platform/testing/VirtualDesktop.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QRegularExpression>
#include <QThread>
#include <random>

namespace vela::testing {
namespace {

struct Rehearsal : Broadcast {
    const int seconds = qEnvironmentVariableIntValue("VELA_REHEARSAL_SECONDS");
    const bool isWhole = seconds > 0;
    const QDir place{qEnvironmentVariable("VELA_REHEARSAL_FOLDER", folder.path())};
    const VirtualDesktop desktop;
    Surroundings surroundings{clips};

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
        const auto judged =
            putOnAir(*show, "pipwindow", addFilm(show, clips.make("counter.mov", RecordingJudge::film())));
        const QVariantMap corner{{"hyGroup_Window__X_TypeNembaX", -0.75},
                                 {"hyGroup_Window__Y_TypeNembaY", 0.75},
                                 {"hyGroup_Window__Width", 25},
                                 {"hyGroup_Window__Corners", 0},
                                 {"hyGroup_Frame__Border", 0},
                                 {"hyGroup_Frame__Shadow", 0}};
        for (const auto& [key, value] : corner.asKeyValueRange()) judged->editSetting()->setValue(value, key);
        judged->changeLiveSetting(judged->editSetting());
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
    for (const auto& [megabytes, threads, descriptors] : rests)
        qInfo("At rest: %.0f MB, %d threads, %d descriptors", megabytes, threads, descriptors);
    if (rests.size() < 6) return; // it is still warming up
    // Half an hour is long enough for it: memory grows by a half in the first 15 minutes, and then stays.
    const auto early = rests[rests.size() / 2], late = rests.last();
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
                  "|velaCast NDI\\).*It is disconnected"                // our own output was seen, and turned off
                  "|Not currently active"                               // stopped before it had begun
                  "|filling audio buffer with silence"                  // a sender that pauses, or a busy machine
                  "|set_realtime|Internet|No Video Encoder for 'muxa'"  // what this machine lacks
                  "|The main thread was busy"                           // names types, and tells of the machine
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
    ASSERT_TRUE(place.mkpath("."));
    ASSERT_FALSE(place.exists("evening.mov")) << "of another evening, which would be judged in place of this one";
    const QString package = storeShow();
    QImage picture(640, 360, QImage::Format_RGB32);
    picture.fill(Qt::darkCyan);
    ASSERT_TRUE(picture.save(place.filePath("picture.png")));
    SteeredProgram program(place.filePath("home"), package, {{"NDIStandIn", true}});
    ASSERT_TRUE(program.isRunning());
    const QString recording = program.pathsIn("/output-destinations").values().value(0);
    QThread::sleep(5); // the films begin
    program.ask(recording + "/setLive", "POST");
    ASSERT_TRUE(spinUntil([&] { return program.attribute(recording, "live-state") == "live"; }, 60'000));

    QStringList films{clips.path("feed.mp4")};
    if (isWhole && !surroundings.sharedFilm().isEmpty()) films.append(surroundings.sharedFilm());
    const QTemporaryDir memory("/dev/shm/velaRehearsal-XXXXXX");
    Operator user(program, surroundings, films, place.path(), isWhole ? memory.path() : QString(), seed);
    QList<SteeredProgram::Holdings> rests;
    for (const QDeadlineTimer end(isWhole ? seconds * 1000 : 15'000); !end.hasExpired() && program.isRunning();) {
        user.setTheStage();
        for (const QDeadlineTimer act(90'000); !act.hasExpired() && !end.hasExpired() && program.isRunning();) {
            user.doSomething();
            QThread::msleep(isWhole ? 700 : 200);
        }
        user.clearTheStage();
        QThread::sleep(isWhole ? 12 : 1); // threads without work stay for ten
        rests.append(program.holdings());
    }
    EXPECT_EQ(program.quit().toStdString(), "");

    expectFlat(rests);
    EXPECT_EQ(unexplained(program.logLines()).join('\n').toStdString(), "");
    const RecordingJudge judge(place.filePath("evening.mov"));
    EXPECT_GT(judge.duration(), isWhole ? seconds : 5);
    EXPECT_EQ(judge.faultsOfPictures(isWhole).mid(0, 50).join('\n').toStdString(), "");
    if (isWhole) {
        EXPECT_EQ(RecordingJudge::faultsOfSound(place.filePath("evening.mov")).mid(0, 50).join('\n').toStdString(), "");
    }
}

} // namespace
} // namespace vela::testing
