// Feeds from the network in a recorded show: sound and picture together, and little delay, for ten minutes or for
// VELA_BROADCAST_SECONDS.
#include "BroadcastMeasures.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/kinds/network/HYFFmpegSource.h"
#include "app/kinds/network/HYRTSPSource.h"
#include "app/kinds/network/HYSRTSource.h"
#include "app/kinds/network/tests/Senders.h"
#include "platform/testing/Ports.h"
#include "platform/threads/HostClock.h"

namespace vela::testing {
namespace {

struct Feeds : Broadcast {
    const MediaTime frame{1, 30};
    const int seconds = qEnvironmentVariableIsSet("VELA_BROADCAST_SECONDS")
                            ? qEnvironmentVariableIntValue("VELA_BROADCAST_SECONDS")
                            : 600;

    // On air in a new show.
    template <typename Kind> Ref<Kind> add(const QVariantMap& attributes = {}) {
        newShow({320, 180}, frame);
        const auto source = make<Kind>(show);
        source->setupAsNewSource();
        source->updateWithAPIData(attributes);
        show->sourceRepository->insertSource(source);
        putOnAir(*show, "singlevideo", source);
        return source;
    }
    static QString address(int port, const char* query = "") {
        return QStringLiteral("srt://127.0.0.1:%1?%2").arg(port).arg(query);
    }
};

TEST_F(Feeds, SoundAndPictureStayWithinTwoFrames) {
    const QString film = flashingFilm(clips, "flashes", frame, 30 * (seconds + 30));
    QMap<QString, Ref<HYDocument>> shows;
    const int called = reservedPort(), listened = reservedPort(), rtsp = reservedPort();
    add<HYSRTSource>({{"host", "127.0.0.1"}, {"port", called}})->passphrase = QStringLiteral("0123456789");
    shows["caller"] = show;
    add<HYSRTSource>({{"connection-mode", "listener"}, {"port", listened}})->passphrase = QStringLiteral("0123456789");
    shows["listener"] = show;
    add<HYRTSPSource>()->rtspURL = QStringLiteral("rtsp://ada:s3cret@127.0.0.1:%1/camera").arg(rtsp);
    shows["rtsp"] = show;
    add<HYFFmpegSource>({{"arguments", "-i " + film}})->agree();
    shows["ffmpeg"] = show;
    const std::unique_ptr<ChildProcess> senders[] = {
        keepSending(srtSender(film, address(called, "mode=listener&passphrase=0123456789"))),
        keepSending("ffmpeg -v quiet -re -i " + film +
                    " -c copy -f mpegts -muxrate 1M -flush_packets 1 - | srt-live-transmit -q file://con '" +
                    address(listened, "passphrase=0123456789") + "'"),
        keepSending(rtspCamera(film, rtsp))};
    for (const auto& [name, each] : shows.asKeyValueRange()) addRecording(*each, folder.path(), name + ".mov");
    wait(12);
    for (const auto& each : shows) each->startShow();
    wait(seconds);
    for (const auto& each : shows) each->stopShow();
    stopShow();
    for (const QString& name : shows.keys()) {
        const double offset = worstOffset(folder.filePath(name + ".mov"), frame);
        printf("%s: at worst %+.2f frames\n", qPrintable(name), offset);
        EXPECT_LE(std::abs(offset), 2);
    }
}

TEST_F(Feeds, ALargeFastFeedArrivesWhole) {
    const QString film = clips.make("numbered.mp4", Clips::numbered("60", 3000) +
                                                        ",scale=1920:1080:flags=neighbor -c:v libx264 -preset veryfast "
                                                        "-b:v 12M -g 60 -bf 0");
    newShow({1920, 1080}, {1, 60});
    const auto source = make<HYFFmpegSource>(show);
    source->setupAsNewSource();
    source->ffmpegArguments = "-i " + film;
    source->agree();
    show->sourceRepository->insertSource(source);
    putOnAir(*show, "singlevideo", source);
    addRecording(*show, folder.path(), "feed.mov");
    wait(8);
    startShow();
    wait(20);
    stopShow();
    tellWhole("1080p60 feed", recordedNumbers(folder.filePath("feed.mov")), 60);
}

// From the moment at which a picture enters the sender's encoder.
TEST_F(Feeds, SrtAddsLittleToItsLatency) {
    const int port = reservedPort();
    const auto source = add<HYSRTSource>({{"connection-mode", "listener"}, {"port", port}});
    wait(1);
    QMap<int, double> sent;
    const QString command = "-re " + Clips::numbered("30", 65000) +
                            " -re -f lavfi -i sine=r=48000 -vf showinfo -c:v libx264 -tune zerolatency -g 30 -c:a aac "
                            "-pes_payload_size 0 -f mpegts " +
                            address(port);
    const auto sender = ChildProcess::start(
        Granted<ChildProcess::Options>::ofProgram({.program = "ffmpeg",
                                                   .arguments = command.split(' ', Qt::SkipEmptyParts),
                                                   .onErrors = [&](const QByteArray& text) {
                                                       for (const double number : numbersIn(text, "\\] n: *(\\d+)"))
                                                           sent[int(number)] = hostSeconds();
                                                   }}));
    wait(10);
    const auto medianDelay = [&] {
        QList<double> delays;
        for (int last = -1; delays.size() < 90; wait(0.002)) {
            const int number = Clips::number(show->programRenderingEngine->latestFrame());
            if (const int before = std::exchange(last, number); before >= 0 && before != number)
                delays += hostSeconds() - sent.value(number);
        }
        std::ranges::sort(delays);
        return delays[delays.size() / 2];
    };
    const double first = medianDelay();
    wait(seconds);
    const double last = medianDelay();
    printf("with a latency of 0.120 s: %.3f s at first, %.3f s after %d s\n", first, last, seconds);
    EXPECT_LE(std::max(first, last), 0.42);
    (*sender)->terminate();
    wait(1);
}

} // namespace
} // namespace vela::testing
