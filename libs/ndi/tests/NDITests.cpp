#include "libs/ndi/NDIFrames.h"
#include "libs/ndi/NDIInformation.h"
#include "libs/ndi/NDISendSource.h"
#include "libs/ndi/NDISourceBrowser.h"
#include "libs/ndi/SimpleXMLParser.h"
#include "platform/testing/Testing.h"
#include "platform/vendors/ndi/NDILibrary.h"
#include "platform/vendors/ndi/NDIStandIn.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <thread>

namespace vela::testing {
namespace {

using ::testing::ElementsAre;

bool eventually(const std::function<bool()>& condition) {
    return spinUntil(condition, 30000);
}

// Hears all on the main queue.
struct Listener : NDIReceiveSourceVideoDelegate,
                  NDIReceiveSourceAudioDelegate,
                  NDIReceiveSourcePTZDelegate,
                  NDISourceMetadataDelegate {
    void sourceDidOutputVideoSampleBuffer(NDIReceiveSource&, const SampleBufferRef& each) override { video += each; }
    void sourceDidFail(NDIReceiveSource&, const QString&) override { ++failures; }
    void sourceDidOutputAudioSampleBuffer(NDIReceiveSource&, const SampleBufferRef& each) override { audio += each; }
    void sourceDidOutputMetadata(NDISource&, const QVariantMap& element, const MediaTime&) override { said += element; }
    void sourceDidUpdatePTZValues(NDIReceiveSource&, const QVariantMap& values) override {
        isSteerable = values[NDIReceiveSourcePTZSupported].toBool();
    }

    QList<SampleBufferRef> video, audio;
    QList<QVariantMap> said;
    int failures = 0;
    bool isSteerable = false;
};

SampleBufferRef picture(int number, QSize size = {6, 4}) {
    const auto pixels = PixelBuffer::create(size, PixelFormat::UYVY);
    pixels->attachments.yCbCrMatrix = QStringLiteral("709"); // as it will be read
    for (int y = 0; y < size.height(); ++y)
        for (int x = 0; x < 4 * size.width(); ++x) pixels->row(y)[x] = uint8_t(number + x + 31 * y);
    return SampleBuffer::video(pixels, {MediaTime(1, 30), MediaTime(number, 30)});
}

SampleBufferRef sound(int frames, int channels) {
    std::vector<float> samples(frames * channels);
    std::iota(samples.begin(), samples.end(), 0.5f);
    return SampleBuffer::audio(AudioStreamDescription::planarFloat(48000, channels), frames,
                               QByteArray(reinterpret_cast<char*>(samples.data()), 4 * frames * channels), {7, 1});
}

std::shared_ptr<NDIRuntime> libraryBefore(NDIStandIn& standIn) {
    qputenv("NDI_RUNTIME_DIR_V6", VELA_NDI_TEST_LIBRARY);
    static const auto& library = *new std::shared_ptr<NDIRuntime>(NDILibrary::load());
    void* opened = dlopen(VELA_NDI_TEST_LIBRARY "/libndi.so.6", RTLD_NOW);
    reinterpret_cast<void (*)(NDIStandIn*)>(dlsym(opened, "setStandIn"))(&standIn);
    return library;
}

// A network whose cable can be pulled: connections stand for a while, but there are no new ones.
struct Wire : NDIStandIn {
    std::unique_ptr<Receiver> makeReceiver(const NDISourceRecord& source, NDIBandwidth bandwidth) override {
        return NDIStandIn::makeReceiver(isPulled ? NDISourceRecord{source.name, "192.0.2.1:5961"} : source, bandwidth);
    }
    std::atomic<bool> isPulled = false;
};

// Everything holds for the stand-in, and through a library with the functions of the maker's.
struct NDI : ::testing::TestWithParam<bool> {
    NDI() { NDIRuntime::setShared(GetParam() ? libraryBefore(*runtime) : runtime); }
    ~NDI() override { NDIRuntime::setShared(nullptr); }

    // As soon as it is on the network.
    static Ref<NDISendSource> send(const QString& name, const QStringList& groups = {}) {
        const auto sender = NDISendSource::create(name, groups, {});
        std::promise<bool> isMade;
        sender->whenMade([&](bool isDone) { isMade.set_value(isDone); });
        EXPECT_TRUE(isMade.get_future().get());
        return sender;
    }
    Ref<NDIReceiveSource> find(const QString& name) const {
        const QString whole = NDIStandIn::sourceNameFor(name);
        const auto records = runtime->makeFinder(true, {}, {})->currentSources();
        return make<NDIReceiveSource>(*std::ranges::find(records, whole, &NDISourceRecord::name));
    }
    Ref<NDIReceiveSource> receive(const QString& name) const {
        const auto receiver = find(name);
        receiver->setMetadataDelegate(heard, Queue::main());
        receiver->setVideoDelegate(heard, Queue::main());
        receiver->setAudioDelegate(heard, Queue::main());
        EXPECT_TRUE(eventually([&] { return receiver->connected(); }));
        return receiver;
    }

    const Ref<Wire> runtime = std::make_shared<Wire>();
    const Ref<Listener> heard = std::make_shared<Listener>();
};

INSTANTIATE_TEST_SUITE_P(StandIn, NDI, ::testing::Values(false));
INSTANTIATE_TEST_SUITE_P(Library, NDI, ::testing::Values(true));

TEST_P(NDI, PicturesAndSoundArriveEqualAndCountFromOneMoment) {
    const auto sender = send("A");
    const auto receiver = receive("A");
    const double before = double(QDateTime::currentMSecsSinceEpoch()) / 1000;
    for (const auto& buffer : {picture(210), sound(100, 3), picture(211, {3, 2})}) sender->sendSampleBuffer(buffer);
    ASSERT_TRUE(eventually([&] { return heard->video.size() == 2 && heard->audio.size() == 1; }));

    EXPECT_EQ(PixelBuffer::image(heard->video[0]->image), PixelBuffer::image(picture(210)->image));
    EXPECT_EQ(PixelBuffer::image(heard->video[1]->image),
              PixelBuffer::image(picture(211, {3, 2})->image).copy(0, 0, 2, 2))
        << "widths are even";
    EXPECT_EQ(heard->video[0]->duration(), MediaTime(1, 30));
    EXPECT_EQ(heard->audio[0]->data, sound(100, 3)->data);
    EXPECT_EQ(receiver->channelCount(), 3u);

    const auto since = [&](const SampleBufferRef& buffer) {
        return (buffer->presentationTime() - heard->video[0]->presentationTime()).seconds();
    };
    EXPECT_NEAR(heard->video[0]->presentationTime().seconds(), before, 30);
    EXPECT_NEAR(since(heard->video[1]), 1 / 30.0, 1e-6);
    EXPECT_NEAR(since(heard->audio[0]), 0, 1e-6);
    sender->sendSampleBuffer(picture(0)); // of the next run
    ASSERT_TRUE(eventually([&] { return heard->video.size() == 3; }));
    EXPECT_GT(since(heard->video[2]), 0);
}

TEST_P(NDI, ASlowDelegateLosesWhatIsBeyondTen) {
    const auto sender = send("A");
    const auto receiver = receive("A");
    for (int count = 0; count < 30; ++count) sender->sendSampleBuffer(sound(8, 2));
    sender->sendSampleBuffer(sound(8, 1));
    while (receiver->channelCount() != 1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    bool isDrained = false;
    Queue::main().async([&] { isDrained = true; });
    ASSERT_TRUE(eventually([&] { return isDrained; }));
    EXPECT_EQ(heard->audio.size(), 10);
}

TEST_P(NDI, WhoeverTakesASilentSourceIsTold) {
    const auto sender = send("A");
    const auto receiver = receive("A");
    ASSERT_TRUE(eventually([&] { return heard->failures == 1; }));
    receiver->setVideoDelegate({}, {});
    receiver->setVideoDelegate(heard, Queue::main()); // on the connection that it has
    EXPECT_TRUE(eventually([&] { return heard->failures == 2; }));
}

// A slide comes once. The cable may be pulled all the same.
TEST_P(NDI, AStandingPictureIsNoFailureButAPulledCableIsOne) {
    const auto sender = send("A");
    const auto receiver = receive("A");
    sender->sendSampleBuffer(picture(1));
    EXPECT_FALSE(spinUntil([&] { return heard->failures > 0; }, 4900));
    sender->sendSampleBuffer(picture(2));
    EXPECT_TRUE(eventually([&] { return heard->video.size() > 1; }));
    runtime->isPulled = true;
    EXPECT_TRUE(eventually([&] { return heard->failures == 1; }));
    EXPECT_EQ(heard->video.size(), 2) << "each slide once";
    runtime->isPulled = false;
    EXPECT_TRUE(eventually([&] { return heard->video.size() == 3; })) << "the failure is over";
}

// Unlike a slide, its picture has changed until then.
TEST_P(NDI, ACameraThatIsBackWithoutPicturesIsStillMissed) {
    const auto sender = send("A");
    const auto receiver = receive("A");
    for (const int number : {1, 2}) sender->sendSampleBuffer(picture(number));
    ASSERT_TRUE(eventually([&] { return heard->video.size() == 2; }));
    runtime->isPulled = true;
    ASSERT_TRUE(eventually([&] { return heard->failures == 1; })) << "there is no connection";
    runtime->isPulled = false;
    EXPECT_TRUE(eventually([&] { return heard->failures == 2; })) << "it sends no pictures";
    EXPECT_EQ(heard->video.size(), 2);
}

// It is not sent again for a source that goes off air and comes back.
TEST_P(NDI, AStandingPictureIsSeenByWhoeverJoinsLater) {
    const auto sender = send("A");
    const auto receiver = receive("A");
    sender->sendSampleBuffer(picture(1));
    ASSERT_TRUE(eventually([&] { return heard->video.size() == 1; }));
    receiver->setVideoDelegate({}, {});
    sender->sendSampleBuffer(picture(2)); // nobody looks, but the sound behind it is heard
    sender->sendSampleBuffer(sound(480, 2));
    ASSERT_TRUE(eventually([&] { return !heard->audio.isEmpty(); }));
    receiver->setVideoDelegate(heard, Queue::main());
    ASSERT_TRUE(eventually([&] { return heard->video.size() == 2; }));
    EXPECT_EQ(PixelBuffer::image(heard->video[1]->image), PixelBuffer::image(picture(2)->image));
    EXPECT_FALSE(spinUntil([&] { return heard->video.size() > 2; }, 500)) << "once is enough";
}

TEST_P(NDI, WhoeverTakesOnlyTheSoundIsToldOfAPulledCable) {
    const auto sender = send("A");
    const auto receiver = find("A");
    receiver->setAudioDelegate(heard, Queue::main());
    ASSERT_TRUE(eventually([&] { return sender->sendSampleBuffer(sound(480, 2)), !heard->audio.isEmpty(); }));
    runtime->isPulled = true;
    EXPECT_TRUE(eventually([&] { return heard->failures == 1; }));
}

// The connection that brought only the sound goes on for a moment, and has never had a picture.
TEST_P(NDI, ACameraThatIsShownAfterItWasHeardHasNotFailed) {
    const auto sender = send("A");
    const auto receiver = find("A");
    receiver->setAudioDelegate(heard, Queue::main());
    EXPECT_FALSE(spinUntil([&] { return sender->sendSampleBuffer(sound(480, 2)), heard->failures > 0; }, 3500));
    receiver->setVideoDelegate(heard, Queue::main());
    EXPECT_FALSE(spinUntil([&] { return heard->failures > 0; }, 1500));
}

// Its pictures come by a connection of their own, which takes a while.
TEST_P(NDI, ACameraThatIsShownAfterItWasHeardStaysSteerable) {
    const auto sender = send("A");
    runtime->makeSteerable(NDIStandIn::sourceNameFor("A"), [](const NDIPTZCommand&) {});
    const auto receiver = find("A");
    receiver->setPTZDelegate(heard, Queue::main());
    receiver->setAudioDelegate(heard, Queue::main());
    ASSERT_TRUE(eventually([&] { return heard->isSteerable; }));
    runtime->isPulled = true;
    receiver->setVideoDelegate(heard, Queue::main());
    EXPECT_FALSE(spinUntil([&] { return !heard->isSteerable || !receiver->connected(); }, 700));
    EXPECT_TRUE(eventually([&] { return !heard->isSteerable && !receiver->connected(); })) << "it doesn't come";
}

// Its receivers may be on their way to its failsafe source.
TEST_P(NDI, WhoIsGoneForAMomentIsNotMissed) {
    auto sender = runtime->makeSender("A", {});
    const auto receiver = receive("A");
    sender.reset();
    EXPECT_FALSE(spinUntil([&] { return !receiver->connected(); }, 700));
    sender = runtime->makeSender("A", {});
    EXPECT_FALSE(spinUntil([&] { return !receiver->connected(); }, 3000));
    sender.reset();
    EXPECT_TRUE(eventually([&] { return !receiver->connected(); }));
}

TEST_P(NDI, TallyReturnsAndAFailoverTakesOver) {
    const auto main = send("Main"), spare = send("Spare");
    main->setFailsafe(find("Spare"));
    const auto receiver = receive("Main");
    receiver->setPreviewTally(true);
    EXPECT_TRUE(eventually([&] { return main->sendSampleBuffer(sound(8, 2)), main->previewTally(); }));
    EXPECT_FALSE(main->programTally());
    EXPECT_TRUE(eventually([&] { return main->sendSampleBuffer(sound(8, 2)), main->connections() == 1; }));

    std::jthread sending([&](std::stop_token stop) {
        while (!stop.stop_requested()) main->sendSampleBuffer(sound(8, 2));
    });
    main->destroy();
    sending = {};
    EXPECT_TRUE(eventually([&] { return spare->sendSampleBuffer(picture(0)), !heard->video.isEmpty(); }));
    EXPECT_TRUE(spare->previewTally());
}

TEST_P(NDI, BrowsersFollowTheSendersOfTheirGroups) {
    const auto open = send("Open"), own = send("Own", {"a", "b"});
    const auto browser = NDISourceBrowser::create({.pollingInterval = Seconds(0.01), .groups = {"b", "c"}});
    ASSERT_TRUE(eventually([&] { return !browser->availableSources().isEmpty(); }));
    const auto found = browser->sourcesWithName(NDIStandIn::sourceNameFor("Own"));
    const auto namesake = send("Own", {"c"});
    ASSERT_TRUE(eventually([&] { return browser->availableSources().size() == 2; }));
    EXPECT_EQ(browser->availableSources().first(1), found);
    own->destroy();
    ASSERT_TRUE(eventually([&] { return browser->availableSources().size() == 1; }));
    EXPECT_NE(browser->availableSources(), found);
}

TEST_P(NDI, MetadataReachesTheOtherEnd) {
    const auto sender = send("A");
    NDIMetadata own;
    own.productLongName = "\"Q\" & <A's>";
    own.width = 1920, own.height = 1080, own.frameRate = 30, own.progressive = true;
    own.channels = 2, own.sampleRate = 48000;
    own.webControlUrl = QUrl("http://host/?a=1&b=2");
    EXPECT_EQ(own.formatMetadataXML().toStdString(),
              R"(<ndi_format><video_format xres="1920" yres="1080" frame_rate_n="18000" frame_rate_d="600" )"
              R"(aspect_ratio="1.777778" progressive="true"/><audio_format no_channels="2" sample_rate="48000"/>)"
              R"(</ndi_format>)");
    sender->setMetadata(own);
    const auto receiver = receive("A");
    ASSERT_TRUE(
        eventually([&] { return receiver->remoteControlURL() == own.webControlUrl && !heard->said.isEmpty(); }));
    const QVariantMap shown = receiver->senderMetadata()->displayRepresentation();
    EXPECT_EQ(shown["Product"], own.productLongName);
    EXPECT_EQ(shown["Manufacturer"], "<not available>");
    EXPECT_EQ(shown["Video Format"], "1920 x 1080 progressive 30 FPS");
    EXPECT_EQ(shown["Audio Format"], "32 Bit 2 Channels 48 kHz");
    EXPECT_EQ(heard->said[0].keys(), QStringList{"ndi_capabilities"});
}

TEST_P(NDI, CommandsForACameraAreClipped) {
    using Command = NDIPTZCommand;
    std::vector<Command> commands;
    const auto sender = send("A");
    runtime->makeSteerable(NDIStandIn::sourceNameFor("A"), [&](const Command& each) {
        Queue::main().async([&commands, each] { commands.push_back(each); });
    });
    const auto receiver = receive("A");
    ASSERT_TRUE(eventually([&] { return receiver->ptzSupported(); }));
    receiver->updatePTZValues({{NDIReceiveSourcePTZPan, 1}, {NDIReceiveSourcePTZTiltSpeed, 0.5}});
    receiver->updatePTZValues(
        {{NDIReceiveSourcePTZPan, 2.5}, {NDIReceiveSourcePTZTilt, 0}, {NDIReceiveSourcePTZZoom, -3}});
    receiver->updatePTZValues({{NDIReceiveSourcePTZRecallPreset, 2}});
    receiver->updatePTZValues({{NDIReceiveSourcePTZRecallPreset, 3}, {NDIReceiveSourcePTZRecallSpeed, -0.2}});
    ASSERT_TRUE(eventually([&] { return commands.size() == 5; }));
    EXPECT_THAT(commands, ElementsAre(Command{Command::PanTiltSpeed, 0, 0.5}, Command{Command::PanTilt, 1, 0},
                                      Command{Command::Zoom, -1}, Command{Command::RecallPreset, 0.5, 0, 2},
                                      Command{Command::RecallPreset, 0, 0, 3}));
}

TEST_P(NDI, LongSoundIsSentInPieces) {
    const auto sender = send("A");
    const auto receiver = receive("A");
    const auto whole = sound(1001, 2);
    sender->splitAndSendAudioBuffer(whole, Queue("split"), Queue("send"), 300);
    ASSERT_TRUE(eventually([&] { return heard->audio.size() == 5; }));
    EXPECT_EQ(heard->audio[1]->sampleCount, 250);
    const double step = (heard->audio[1]->presentationTime() - heard->audio[0]->presentationTime()).seconds();
    EXPECT_NEAR(step, 250 / 48000.0, 1e-6);
    EXPECT_EQ(heard->audio[4]->sampleCount, 1);
    EXPECT_EQ(heard->audio[4]->channel(1)[0], whole->channel(1)[1000]);
}

TEST(NDILibrary, ARuntimeThatTheProcessorCantRunIsNotCalledMissing) {
    NDIRuntime::setShared(nullptr);
    qputenv("NDI_RUNTIME_DIR_V6", VELA_NDI_TEST_LIBRARY);
    for (const bool isOld : {true, false}) {
        isOld ? qputenv("NDI_TEST_OLD_PROCESSOR", "1") : qunsetenv("NDI_TEST_OLD_PROCESSOR");
        EXPECT_EQ(NDILibrary::load() == nullptr, isOld);
        EXPECT_EQ(NDIInformation::unavailableReason().contains("SSE4.1"), isOld);
    }
}

// Anybody in the network may send it.
TEST(NDISource, MetadataWaitsForNobodyWhoIsTooSlow) {
    struct Peer : NDISource {
        Peer() : NDISource("Peer") {}
        void handleIncomingMetadata(const QVariantMap&) override {}
        void metadataWasUpdated() override {}
        using NDISource::processMetadataFrame;
    };
    const auto peer = make<Peer>();
    const auto heard = std::make_shared<Listener>();
    peer->setMetadataDelegate(heard, Queue::main());
    for (int i = 0; i < 100; ++i) peer->processMetadataFrame({.text = "<a b=\"1\"/>"});
    bool isDrained = false;
    Queue::main().async([&] { isDrained = true; });
    EXPECT_TRUE(eventually([&] { return isDrained; }));
    EXPECT_EQ(heard->said.size(), 10);
}

TEST(NDIFrames, NumbersThatDoNotFitTheDataDropTheFrame) {
    const QByteArray data(64, 1);
    std::optional<PixelBufferPool> pool;
    const struct {
        int width, height, stride;
        uint32_t fourCC;
        bool isTaken;
    } pictures[] = {{4, 4, 16, 0x58524742, true},       {3, 4, 16, 0x41565955, true},
                    {4, 5, 16, 0x41524742, false},      {5, 4, 16, 0x41524742, false},
                    {4, 4, -16, 0x41524742, false},     {0, 4, 16, 0x41524742, false},
                    {4, 5, 1 << 30, 0x41524742, false}, {4, 4, 16, ndiFourCC("NV12"), false}};
    for (const auto& [width, height, stride, fourCC, isTaken] : pictures) {
        const auto buffer = sampleBufferFromNDIFrame(
            {.width = width, .height = height, .fourCC = fourCC, .data = data, .lineStride = stride}, pool);
        ASSERT_EQ(bool(buffer), isTaken) << width << ' ' << height << ' ' << stride;
        if (buffer) {
            EXPECT_TRUE(buffer->image->attachments.opaque);
        }
    }
    const int sounds[][5] = {{48000, 2, 6, 32, true},       {48000, 2, 9, 32, false}, {48000, 3, 8, 32, false},
                             {48000, 5, 1, 1 << 30, false}, {0, 2, 8, 32, false},     {48000, 2, -1, 32, false}};
    for (const auto& [rate, channels, samples, stride, isTaken] : sounds)
        EXPECT_EQ(bool(sampleBufferFromNDIFrame(NDIAudioFrame{rate, channels, samples, 0, data, stride})),
                  bool(isTaken))
            << channels << ' ' << samples << ' ' << stride;
}

TEST(NDIFrames, ColoursStayWhenAPictureIsPassedOn) {
    const uint8_t colours[][4] = {{255, 255, 255, 255}, {128, 64, 32, 255}, {60, 160, 20, 255}, {0, 0, 0, 255}};
    for (const auto& colour : colours) {
        const auto picture = PixelBuffer::create({1280, 2});
        for (int x = 0; x < 2 * 1280; ++x) std::ranges::copy(colour, picture->row(x / 1280) + x % 1280 * 4);
        picture->attachments.opaque = true;
        PixelBufferRef passed = picture;
        std::optional<PixelBufferPool> pool;
        for (int time = 0; time < 5; ++time) {
            const auto sent = ndiVideoFrameOf(*SampleBuffer::video(passed, {MediaTime(1, 30), MediaTime::zero()}));
            ASSERT_EQ(sent->fourCC, ndiFourCC("UYVY")); // which the runtime leaves as it is
            passed = PixelBuffer::bgra(sampleBufferFromNDIFrame(*sent, pool)->image);
        }
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(passed->row(1)[i], colour[i], 2);
    }
}

TEST(NDIFrames, VideoHasTheMatrixThatOthersExpect) {
    for (const QSize size : {QSize(720, 576), QSize(960, 540), QSize(1280, 720)}) {
        QImage red(size, QImage::Format_RGB32);
        red.fill(Qt::red);
        const auto sent =
            ndiVideoFrameOf(*SampleBuffer::video(PixelBuffer::fromImage(red), {MediaTime(1, 30), MediaTime::zero()}));
        EXPECT_NEAR(uint8_t(sent->data[1]), 63, 1) << size.width();
        std::optional<PixelBufferPool> pool;
        const QColor received = PixelBuffer::image(sampleBufferFromNDIFrame(*sent, pool)->image).pixelColor(1, 1);
        EXPECT_NEAR(received.red(), 255, 2);
        EXPECT_NEAR(received.green(), 0, 2);
    }
}

TEST(NDIFrames, ColoursTravelWithoutTheirAlpha) {
    const auto glass = PixelBuffer::create({1, 1});
    const uint8_t half[] = {0, 64, 128, 128};
    std::ranges::copy(half, glass->row(0));
    const auto sent = ndiVideoFrameOf(*SampleBuffer::video(glass, {MediaTime(1, 30), MediaTime::zero()}));
    EXPECT_NEAR(uint8_t(sent->data[1]), 128, 1);
    std::optional<PixelBufferPool> pool;
    const auto received = PixelBuffer::bgra(sampleBufferFromNDIFrame(*sent, pool)->image);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(received->row(0)[i], half[i], 1);
}

TEST(SimpleXMLParser, StopsAtWhatAPeerMustNotSend) {
    const std::pair<QByteArray, int> cases[] = {{"<a><b x='1'/><c/></a>", 3},
                                                {"<a><b/><c</a>", 2},
                                                {"<a x='\xff'/>", 0},
                                                {"<!DOCTYPE a [<!ENTITY e 'x'>]><a x='&e;'/>", 0},
                                                {"<a>" + QByteArray("<b/>").repeated(5000) + "</a>", 1000},
                                                {"<a x='" + QByteArray(300'000, 'x') + "'/>", 0}};
    for (const auto& [text, expected] : cases) {
        int count = 0;
        SimpleXMLParser::parseXMLData(text, [&](const QVariantMap&) { ++count; });
        EXPECT_EQ(count, expected) << text.left(40).toStdString();
    }
}

} // namespace
} // namespace vela::testing
