#include "Feed.h"
#include "libs/mediawriters/rtmp/Amf0.h"
#include "libs/mediawriters/rtmp/NMMORTMPWriter.h"
#include "libs/mediawriters/rtmp/RtmpAddress.h"
#include "libs/mediawriters/rtmp/RtmpRateControl.h"
#include "libs/mediawriters/rtmp/RtmpStream.h"
#include "libs/mediawriters/testservers/Servers.h"
#include "platform/testing/LocalServer.h"

#include <unistd.h>

using namespace vela;

namespace {

const QString key = QStringLiteral("se-cret_key");

QString addressOf(int port, const QString& login = {}) {
    return "rtmp://" + login + "127.0.0.1:" + QString::number(port) + "/live/" + key;
}

Ref<NMMORTMPWriter> writerFor(const QString& url, const std::shared_ptr<Listener>& listener,
                              Seconds patience = Seconds(50)) {
    auto writer = NMMORTMPWriter::create(Granted<QUrl>::ofProgram(url));
    EXPECT_TRUE(writer);
    VideoEncoderSettings settings;
    settings.averageBitRate = 1'500'000;
    settings.maxKeyFrameIntervalDuration = 1;
    (*writer)->setDelegate(listener, {});
    (*writer)->setPatience(patience);
    (*writer)->setVideoFormatDescription(videoFormat(fourCharCode("avc1"), {160, 90}));
    (*writer)->setVideoEncoderSettings(settings);
    (*writer)->setAudioFormatDescription(aac());
    (*writer)->setAudioEncoderSettings({64000});
    return *writer;
}

RtmpFailure kindOf(const Error& error) {
    EXPECT_EQ(error.domain(), RtmpErrorDomain);
    return RtmpFailure(error.code());
}

// As on air: a picture when its time has come. Ends early when `until` holds.
void feedLive(
    Feed& feed, NMMOWriter& writer, int frames, const std::function<bool()>& until = [] { return false; }) {
    auto next = Clock::now();
    for (int i = 0; i < frames && !until(); ++i) {
        writer.appendSampleBuffer(feed.picture());
        writer.appendSampleBuffer(feed.sound());
        next += std::chrono::microseconds(33333);
        std::this_thread::sleep_until(next);
    }
}

} // namespace

TEST(Rtmp, TheServerGetsWhatIsSent) {
    RtmpServer server;
    qputenv("SSL_CERT_FILE", QFile::encodeName(server.certificate()));
    for (bool isSecure : {false, true}) {
        SCOPED_TRACE(isSecure);
        const QString name = isSecure ? "secure" : "plain";
        const QString url =
            isSecure ? QStringLiteral("rtmps://localhost:%1/live/%2?token=x").arg(server.securePort()).arg(name)
                     : QStringLiteral("rtmp://localhost:%1/live/%2").arg(server.port()).arg(name);
        auto listener = std::make_shared<Listener>();
        auto writer = writerFor(url, listener);
        const auto started = start(*writer);
        ASSERT_TRUE(started) << qPrintable(started.error().localizedDescription());
        Feed feed;
        feed.frameDuration = {1, 30};
        feed.flashEvery = 30;
        feed.to(*writer, 120);
        ASSERT_TRUE(finish(*writer));
        EXPECT_TRUE(listener->all().isEmpty());
        EXPECT_GT(writer->writer()->totalDataTransmittedSize(), 10000);
        const Events events = eventsIn(server.recording(name));
        ASSERT_EQ(events.flashes.size(), 4);
        ASSERT_EQ(events.beeps.size(), 4);
        for (int i = 0; i < 4; ++i) {
            EXPECT_NEAR(events.flashes[i], 0.5 + i + 0.021, 0.002);
            EXPECT_NEAR(events.beeps[i], events.flashes[i], 1 / 30.);
        }
    }
    qunsetenv("SSL_CERT_FILE");
}

TEST(Rtmp, EachFailureHasAnErrorOfItsOwn) {
    vela::testing::LocalServer guard([](const auto&, auto& client) { client.answer(403); });
    RtmpServer server(guard.url("/publish"));
    const auto say = [](const char* text) {
        return [text](int socket, const std::atomic<bool>& isEnding) {
            EXPECT_EQ(write(socket, text, strlen(text)), ssize_t(strlen(text)));
            while (!isEnding) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        };
    };
    Listening silence(say("")), web(say("HTTP/1.1 400")), busy([](int, const std::atomic<bool>&) {});
    LoginServer login("me", "right");
    const QString secure = QStringLiteral("rtmps://%1:%2/live/") + key;
    struct {
        const char* name;
        QString url;
        RtmpFailure failure;
        const char* told = "";
        bool isTrusted = false;
    } cases[] = {
        {"refused key", addressOf(server.port()), RtmpFailure::PublishRefused},
        {"no server", addressOf(1), RtmpFailure::Unreachable},
        {"no answer", addressOf(silence.port()), RtmpFailure::NoAnswer},
        {"no secure answer", secure.arg("localhost").arg(silence.port()), RtmpFailure::Unreachable},
        {"other application", addressOf(server.port()).replace("live", "life"), RtmpFailure::PublishRefused},
        {"unknown certificate", secure.arg("localhost").arg(server.securePort()), RtmpFailure::CertificateRefused},
        {"another's certificate", secure.arg("127.0.0.1").arg(server.securePort()), RtmpFailure::CertificateRefused, "",
         true},
        {"wrong password", addressOf(login.port(), "me:wr0ng@"), RtmpFailure::LoginRefused},
        {"no password", addressOf(login.port()), RtmpFailure::LoginRefused},
        {"busy", addressOf(busy.port()), RtmpFailure::Unreachable, "Is it busy"},
        {"secure", addressOf(server.securePort()), RtmpFailure::Unreachable, "rtmps:"},
        {"no RTMP", addressOf(web.port()), RtmpFailure::Unreachable, "does not speak RTMP"},
    };
    ::testing::internal::CaptureStderr();
    for (const auto& [name, url, failure, told, isTrusted] : cases) {
        SCOPED_TRACE(name);
        if (isTrusted) qputenv("SSL_CERT_FILE", QFile::encodeName(server.certificate()));
        auto writer = writerFor(url, nullptr, Seconds(failure == RtmpFailure::NoAnswer ? 1.5 : 50));
        const auto started = start(*writer);
        EXPECT_EQ(kindOf(started.error()), failure) << qPrintable(started.error().localizedDescription());
        const QString text = started.error().localizedDescription();
        EXPECT_FALSE(text.contains(key) || text.contains("wr0ng")) << qPrintable(text);
        EXPECT_TRUE(text.contains(told)) << qPrintable(text);
        EXPECT_TRUE(finish(*writer));
        qunsetenv("SSL_CERT_FILE");
    }
    const std::string log = ::testing::internal::GetCapturedStderr();
    EXPECT_EQ(log.find(key.toStdString()), std::string::npos) << log;
}

TEST(Rtmp, AKeyThatIsInUseIsNoWrongOne) {
    RtmpServer server;
    const auto first = writerFor(addressOf(server.port()), nullptr),
               second = writerFor(addressOf(server.port()), nullptr);
    ASSERT_TRUE(start(*first));
    EXPECT_EQ(kindOf(start(*second).error()), RtmpFailure::InUse);
    EXPECT_TRUE(finish(*second));
    EXPECT_TRUE(finish(*first));
}

TEST(Rtmp, AnswersTheServersChallenge) {
    LoginServer server("me", "pass word");
    // A second client shows that the server is right.
    output("ffmpeg", {"-nostdin", "-v", "error", "-f", "lavfi", "-i", "testsrc=s=64x64:d=0.1", "-c:v", "libx264", "-f",
                      "flv", addressOf(server.port(), "me:pass word@")});
    EXPECT_TRUE(eventually([&] { return server.mediaMessages() > 0; }));
    const int before = server.mediaMessages();
    auto writer = writerFor(addressOf(server.port(), "me:pass%20word@"), nullptr);
    const auto started = start(*writer);
    ASSERT_TRUE(started) << qPrintable(started.error().localizedDescription());
    Feed().to(*writer, 30);
    EXPECT_TRUE(finish(*writer));
    EXPECT_TRUE(eventually([&] { return server.mediaMessages() > before + 30; }));
}

TEST(Rtmp, ALostServerEndsTheStream) {
    RtmpServer server;
    for (const char* way : {"gone", "stuck", "simulated"}) {
        SCOPED_TRACE(way);
        Network network(server.port());
        auto listener = std::make_shared<Listener>();
        auto writer = writerFor(addressOf(network.port()), listener);
        ASSERT_TRUE(start(*writer));
        Feed feed;
        feed.isNoisy = true;
        feed.size = {160, 90};
        feedLive(feed, *writer, 5);
        if (way == std::string("gone")) network.isCut = true;
        if (way == std::string("stuck")) network.bytesPerSecond = 0, writer->setPatience(Seconds(1));
        if (way == std::string("simulated")) writer->debugSimulateDisconnectFromRemotePeer();
        feedLive(feed, *writer, 1800, [&] { return !listener->all().isEmpty(); });
        ASSERT_EQ(listener->all().size(), 1);
        EXPECT_EQ(kindOf(listener->all()[0]), RtmpFailure::ConnectionLost);
        EXPECT_FALSE(listener->all()[0].localizedDescription().contains(key));
        EXPECT_TRUE(finish(*writer));
    }
}

// Whoever hears of the end may end the broadcast, too, and that would cut off what is still on its way.
TEST(Rtmp, AStreamHasEndedWhenItsServerHasAllOfIt) {
    LoginServer server("me", "right");
    Network network(server.port());
    auto writer = writerFor(addressOf(network.port(), "me:right@"), nullptr);
    ASSERT_TRUE(start(*writer));
    network.bytesPerSecond = 0;
    const int before = server.mediaMessages();
    Feed().to(*writer, 30); // which the system takes at once
    std::promise<void> promise;
    writer->finishWithCompletionHandler([&](const Result<void>&) { promise.set_value(); });
    const auto ended = promise.get_future();
    EXPECT_EQ(ended.wait_for(std::chrono::milliseconds(500)), std::future_status::timeout);
    network.bytesPerSecond = 1 << 30;
    ended.wait();
    EXPECT_TRUE(eventually([&] { return server.mediaMessages() > before + 30; }));
}

TEST(Rtmp, StoppedWhileItConnects) {
    std::atomic<bool> isCalled{false};
    Listening silence([&](int, const std::atomic<bool>& isEnding) {
        isCalled = true;
        while (!isEnding) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    });
    auto writer = writerFor(addressOf(silence.port()), nullptr, Seconds(100));
    std::promise<Error> promise;
    writer->startWithCompletionHandler([&](const Result<void>& result) { promise.set_value(result.error()); });
    EXPECT_TRUE(eventually([&] { return isCalled.load(); }));
    EXPECT_TRUE(finish(*writer));
    EXPECT_EQ(kindOf(promise.get_future().get()), RtmpFailure::Cancelled);
}

TEST(Rtmp, SendsAtOnceAndInTheOrderOfTime) {
    RtmpServer server;
    auto writer = writerFor(addressOf(server.port()), nullptr);
    writer->setVideoFormatDescription(videoFormat(fourCharCode("avc1"), {683, 385}));
    ASSERT_TRUE(start(*writer));
    Feed feed;
    feed.size = {683, 385};
    feed.isNoisy = true;
    feed.to(*writer, 6); // fewer than an encoder that looks ahead keeps
    EXPECT_TRUE(eventually([&] { return writer->writer()->totalDataTransmittedSize() > 10000; }));
    feed.isNoisy = false;
    for (int burst = 0; burst < 5; ++burst) { // the sound comes a quarter of a second late
        for (int i = 0; i < 8; ++i) {
            ASSERT_TRUE(eventually([&] { return writer->bufferedSampleCount() < NMMOWriter::bufferedSampleLimit; }));
            writer->appendSampleBuffer(feed.picture());
        }
        writer->appendSampleBuffer(feed.sound());
    }
    ASSERT_TRUE(finish(*writer));
    const QStringList times =
        output("ffprobe", {"-v", "error", "-show_entries", "packet=dts", "-of", "csv=p=0", server.recording(key)})
            .split('\n', Qt::SkipEmptyParts);
    EXPECT_GE(times.size(), 46 + 72);
    for (qsizetype i = 1; i < times.size(); ++i) ASSERT_GE(times[i].toInt(), times[i - 1].toInt()) << i;
}

TEST(Rtmp, ASourceThatIsFasterThanItHasToldGetsNoMoreThanTheRate) {
    RtmpServer server;
    auto writer = writerFor(addressOf(server.port()), nullptr);
    VideoEncoderSettings settings = writer->videoEncoderSettings();
    settings.averageBitRate = 400'000;
    settings.expectedFrameRate = 10;
    writer->setVideoEncoderSettings(settings);
    ASSERT_TRUE(start(*writer));
    Feed feed;
    feed.frameDuration = {1, 30};
    feed.isNoisy = true;
    feed.size = {160, 90};
    feedLive(feed, *writer, 240);
    EXPECT_LT(8 * writer->writer()->currentStreamRate(), 700'000);
    EXPECT_GT(8 * writer->writer()->currentStreamRate(), 300'000);
    EXPECT_EQ(writer->statisticsDictionary().NSUIntergerForKey(kNMMOStatisticStreamState), 0u);
    EXPECT_TRUE(finish(*writer));
}

TEST(Interleaver, WaitsASecondAtMostForATrackThatStaysAway) {
    Interleaver interleaver;
    size_t given = 0;
    for (int i = 0; i < 30; ++i)
        given += interleaver.add(SampleBuffer::coded(aac(), "x", {{1, 10}, {i, 10}, {i, 10}}, true)).size();
    EXPECT_EQ(given, 20u);
    EXPECT_EQ(interleaver.finish().size(), 10u);
}

TEST(Rtmp, ASlowNetworkCostsPicturesButNoSound) {
    RtmpServer server;
    Network network(server.port());
    auto listener = std::make_shared<Listener>();
    auto writer = writerFor(addressOf(network.port()), listener);
    ASSERT_TRUE(start(*writer));
    Feed feed;
    feed.frameDuration = {1, 30};
    feed.isNoisy = true;
    feed.size = {160, 90};
    const auto value = [&](const auto& name) { return writer->statisticsDictionary().NSUIntergerForKey(name); };
    int64_t mostWaiting = 0;
    const auto feedUntil = [&](const std::function<bool()>& condition) {
        feedLive(feed, *writer, 1200, [&] {
            mostWaiting = std::max(mostWaiting, writer->writer()->waitingBytes());
            return condition();
        });
        return condition();
    };
    EXPECT_EQ(value(kNMMOStatisticStreamState), 0u);
    network.bytesPerSecond = 30'000;
    EXPECT_TRUE(feedUntil([&] {
        return value(kNMMOStatisticStreamCurrentAvarageBitRate) < 400'000 && value(kNMMOStatisticStreamState) > 0;
    }));
    network.bytesPerSecond = 0;
    EXPECT_TRUE(feedUntil([&] { return value(kNMMOStatisticStreamState) == 2; }));
    EXPECT_GT(value(kNMMOStatisticEncoderOutputDroppedFrames), 0u);
    EXPECT_LT(mostWaiting, 1'000'000); // 5 s of the rate that was asked for
    network.bytesPerSecond = 1 << 30;
    feedLive(feed, *writer, 15);
    EXPECT_TRUE(eventually([&] { return writer->writer()->waitingBytes() == 0; }));
    ASSERT_TRUE(finish(*writer));
    EXPECT_TRUE(listener->all().isEmpty());

    // Packet follows on packet, to the end.
    const QString packets = output("ffprobe", {"-v", "error", "-select_streams", "a", "-show_entries",
                                               "packet=pts_time", "-of", "csv=p=0", server.recording(key)});
    double last = -0.021;
    for (const QString& line : packets.split('\n', Qt::SkipEmptyParts)) {
        const double time = line.section(',', 0, 0).toDouble();
        EXPECT_NEAR(time - last, 0.0213, 0.0015);
        last = time;
    }
    EXPECT_NEAR(last, double(feed.frames) / 30, 0.05);
}

TEST(RtmpRateControl, LeavesPicturesOutUpToAKeyFrame) {
    RtmpRateControl control(2'000'000, 100'000);
    EXPECT_EQ(control.judge(false, 100'000), RtmpRateControl::Verdict::Send);
    EXPECT_EQ(control.judge(false, 800'000), RtmpRateControl::Verdict::DropWithAllWaiting);
    EXPECT_EQ(control.judge(false, 800'000), RtmpRateControl::Verdict::Drop);
    EXPECT_EQ(control.judge(false, 0), RtmpRateControl::Verdict::Drop); // needs a key frame first
    EXPECT_EQ(control.judge(true, 0), RtmpRateControl::Verdict::Send);
    EXPECT_EQ(control.judge(false, 0), RtmpRateControl::Verdict::Send);
    control.update(0, 0);
    EXPECT_EQ(control.state(), StreamState::FramesDropped);
    control.update(0, 0);
    EXPECT_EQ(control.state(), StreamState::Normal);
}

// 4500 kbit/s with sound of 128, for a minute over a network that carries `line(t)` kbit/s.
TEST(RtmpRateControl, FollowsTheNetworkButNotItsPauses) {
    struct {
        const char* name;
        std::function<double(double)> line;
        int from, least, most; // kbit/s, from that second on
        int lastDrop;
        double keyFrame = 6; // times the mean of all frames; the less moves, the more
        double share = 1;    // of the frames that the encoder expects
    } cases[] = {
        {"a pause of 1 s", [](double t) { return t > 9.5 && t < 10.5 ? 0.0 : 20000; }, 0, 4500, 4500, 0},
        {"a pause of 2 s", [](double t) { return t > 9.9 && t < 12.5 ? 0.0 : 20000; }, 0, 4500, 4500, 13},
        {"a pause of 5 s", [](double t) { return t > 9.2 && t < 15.9 ? 0.0 : 20000; }, 0, 4500, 4500, 16},
        {"slow", [](double) { return 1450.0; }, 4, 1150, 1600, 4}, // it rises by a fifth at most, not by half
        {"very slow", [](double) { return 700.0; }, 4, 450, 800, 6},
        {"slow for 10 s", [](double t) { return t > 9.5 && t < 20 ? 1000.0 : 20000; }, 36, 4500, 4500, 14},
        {"slow for 10 s, with a still picture", [](double t) { return t > 9.5 && t < 20 ? 1000.0 : 20000; }, 50, 4500,
         4500, 14, 20},
        {"slow for 10 s, with a slow camera", [](double t) { return t > 9.5 && t < 20 ? 1000.0 : 20000; }, 50, 4500,
         4500, 14, 6, 0.5},
        {"slow and uneven", [](double t) { return int(t) * 7 % 5 * 120 + 2200.0; }, 4, 1700, 2900, 4},
        {"just enough", [](double) { return 4750.0; }, 0, 4000, 4500, 0},
        {"half the time", [](double t) { return int(t) % 2 == 0 ? 0.0 : 5000; }, 4, 1600, 2400, 4},
        {"a good second after a bad one", [](double t) { return int(t) % 2 == 0 ? 300.0 : 5000; }, 4, 2200, 2300, 4},
        {"three seconds each", [](double t) { return int(t) % 6 < 3 ? 300.0 : 5000; }, 4, 400, 2400, 4},
        {"half of each second", [](double t) { return t - int(t) < 0.5 ? 0.0 : 5000; }, 4, 1600, 3400, 6},
        {"two of four seconds", [](double t) { return int(t + 0.3) % 4 < 2 ? 0.0 : 5000; }, 8, 1600, 2400, 8},
        {"half the time, but fast", [](double t) { return int(t) % 2 == 0 ? 0.0 : 20000; }, 0, 4500, 4500, 0},
    };
    for (const auto& [name, line, from, least, most, lastDrop, keyFrame, share] : cases) {
        SCOPED_TRACE(name);
        RtmpRateControl control(4'500'000, 128'000);
        double pictures = 0, sound = 0, sent = 0; // bytes; the first two wait
        bool wantsKeyFrame = true;
        for (int frame = 0; frame < 60 * 30; ++frame) {
            const int second = frame / 30;
            const bool isKeyFrame = std::exchange(wantsKeyFrame, false) || frame % 60 == 0;
            const auto verdict = control.judge(isKeyFrame, int64_t(pictures + sound));
            if (verdict == RtmpRateControl::Verdict::Send) {
                pictures += double(control.rate()) / 240 * share * (isKeyFrame ? keyFrame : (60 - keyFrame) / 59);
            } else {
                EXPECT_LE(second, lastDrop);
                if (verdict == RtmpRateControl::Verdict::DropWithAllWaiting) pictures = 0, wantsKeyFrame = true;
            }
            sound += 128'000 / 240;
            const double carried = std::min(pictures + sound, line(frame / 30.0) * 1000 / 240);
            sent += carried;
            const double ofPictures = std::min(pictures, carried);
            pictures -= ofPictures, sound -= carried - ofPictures;
            if (frame % 30 != 29) continue;
            control.update(int64_t(pictures + sound), int64_t(std::exchange(sent, 0)), share);
            if (second < from) continue;
            EXPECT_GE(control.rate(), least * 1000) << second;
            EXPECT_LE(control.rate(), most * 1000) << second;
        }
    }
}

TEST(RtmpMessage, SurvivesLongStreamsAndAnyCut) {
    QByteArray stream;
    const uint32_t times[] = {0, 0xfffffe, 0xffffff, 0xf0000000};
    for (uint32_t time : times) stream += rtmpChunks({RtmpMessage::Video, 1, time, QByteArray(300, char(time))}, 128);
    for (int piece : {1, 7, 5000}) {
        RtmpMessageReader reader;
        for (qsizetype at = 0; at < stream.size(); at += piece)
            ASSERT_TRUE(reader.feed(QByteArrayView(stream).sliced(at, std::min<qsizetype>(piece, stream.size() - at))));
        for (uint32_t time : times) {
            const auto message = reader.next();
            ASSERT_TRUE(message);
            EXPECT_EQ(message->time, time);
            EXPECT_EQ(message->payload, QByteArray(300, char(time)));
        }
    }
    EXPECT_FALSE(
        RtmpMessageReader().feed(QByteArray("\x03\0\0\0\xff\xff\xff\x14\0\0\0\0hello", 17))); // 16 MB of a command
    EXPECT_FALSE(RtmpMessageReader().feed("\xc3 never begun"));
}

// Many servers misread the form that whole times have from then on.
TEST(Rtmp, AStreamGoesOnAfterFiveHours) {
    RtmpServer server;
    auto listener = std::make_shared<Listener>();
    auto writer = writerFor(addressOf(server.port()), listener);
    ASSERT_TRUE(start(*writer));
    Feed feed;
    feed.frameDuration = {1, 30};
    feed.size = {160, 90};
    feed.isNoisy = true;
    feed.frames = 5 * 3600 * 30;
    feed.samples = 5 * 3600 * int64_t(feed.rate);
    for (int i = 0; i < 90; ++i) {
        ASSERT_TRUE(eventually([&] { return writer->bufferedSampleCount() < 5; }));
        const auto picture = feed.picture();
        writer->appendSampleBuffer(feed.sound());
        writer->appendSampleBuffer(picture);
    }
    ASSERT_TRUE(finish(*writer));
    EXPECT_TRUE(listener->all().isEmpty());
    const QStringList times = output("ffprobe", {"-v", "error", "-select_streams", "v", "-show_entries",
                                                 "packet=pts_time", "-of", "csv=p=0", server.recording(key)})
                                  .split('\n', Qt::SkipEmptyParts);
    ASSERT_GE(times.size(), 90);
    for (qsizetype i = times.size() - 80; i < times.size(); ++i)
        EXPECT_NEAR(times[i].section(',', 0, 0).toDouble() - times[i - 1].section(',', 0, 0).toDouble(), 1 / 30.,
                    0.002);
    const QByteArray step = rtmpChunks({RtmpMessage::Video, 1, 18'000'033, QByteArray(300, 'x')}, 128, 18'000'000);
    EXPECT_TRUE(step.startsWith(QByteArray("\x46\0\0\x21", 4)));
    EXPECT_EQ(step.size(), 8 + 300 + 2);
}

TEST(Amf0, ReadsBackWhatItWritesAndStopsAtDamage) {
    const QVariantList values{QStringLiteral("connect"), 1.5, true, QVariant(),
                              QVariantMap{{"a", QVariantMap{{"b", QString(70000, 'x')}}}, {"c", -1.0}}};
    const QByteArray bytes = amf0(values);
    EXPECT_EQ(readAmf0(bytes), values);
    for (qsizetype length = 0; length < 60; ++length) EXPECT_LT(readAmf0(bytes.left(length)).size(), 5);
    EXPECT_TRUE(readAmf0(QByteArray(100000, '\3')).isEmpty());
    EXPECT_TRUE(readAmf0(QByteArray("\x0a\xff\xff\xff\xff\x05", 6)).isEmpty());
}

TEST(RtmpAddress, SplitsWhatOutputsHandIn) {
    const auto address =
        RtmpAddress::fromUrl(QUrl("rtmps://u%40x:p%2Fw@live.example.org:443/app/sub/k%20ey?sig=a%2Bb&c=d"));
    ASSERT_TRUE(address);
    EXPECT_EQ(address->application, "app/sub");
    EXPECT_EQ(address->streamName, "k ey?sig=a%2Bb&c=d");
    EXPECT_EQ(address->user, "u@x");
    EXPECT_EQ(address->password, "p/w");
    EXPECT_EQ(address->applicationUrl(), "rtmps://live.example.org:443/app/sub");
    for (const char* wrong : {"http://a/b/c", "rtmp:///b/c", "rtmp://a/key", "rtmp://a/app/", ""})
        EXPECT_FALSE(RtmpAddress::fromUrl(QUrl(wrong))) << wrong;
}
