// What remote control must hold on a quiet machine, while the reference show records: a request is in the program
// within two frames, and a crowd of clients makes no frame late.
#include "../app/remote/tests/RemoteTest.h"
#include "../tests/broadcast/ReferenceShow.h"

namespace vela::testing {
namespace {

void wait(double seconds) {
    QEventLoop loop;
    Queue::main().after(Seconds(seconds), [&] { loop.quit(); });
    loop.exec();
}

// A picture that came too late is handed on again for the slots that it took.
struct ProgramWatch : HYProgramRenderingEngineDelegate {
    std::atomic<int> late = 0, withoutMagenta = 0;
    std::atomic<bool> isMagenta = false;
    PixelBufferRef last;

    void didRenderFrame(HYProgramRenderingEngine&, const RenderedFrameRef& frame) override {
        late += std::exchange(last, frame->pixelBuffer) == frame->pixelBuffer;
        isMagenta = PixelBuffer::image(last).pixelColor(960, 540) == Qt::magenta;
        withoutMagenta += !isMagenta;
    }
};

struct Remote : RemoteTest {
    const Clips clips;
    const Ref<ProgramWatch> watch = std::make_shared<ProgramWatch>();

    void SetUp() override {
        RemoteTest::SetUp();
        show->showController->showSettings->width = 1920;
        show->showController->showSettings->height = 1080;
        show->showController->showSettings->frameRate = MediaTime(1, 30);
        const QString film = referenceFilm(clips, "film", {1920, 1080}, 30, 440);
        fillReferenceShow(show, film, film);
        addRecording(*show, folder.path(), "reference.mov");
        wait(2);
        show->startShow();
        show->programRenderingEngine->addProgramRenderingDelegate(watch);
        wait(1);
    }
    void TearDown() override {
        RemoteTest::TearDown();
        EXPECT_TRUE(HYOutputDispatcher::waitUntilAllWritersAreClosed(Seconds(60)));
    }
    int lateFramesIn(double seconds) const {
        const int before = watch->late;
        wait(seconds);
        return watch->late - before;
    }
};

TEST_F(Remote, APictureIsOnAirWithinTwoFrames) {
    const auto layer = addLayer(*show, "singlevideo");
    const auto variant = layer->editSetting();
    variant->setSource(addPicture(show, "Still", {1920, 1080}, Qt::magenta), "hyIn_VideoSourceAImage");
    for (const QString& key : variant->inputKeys())
        if (key.endsWith("TransitionDuration")) variant->setValue(0.0, key);
    int worst = 0;
    for (int round = 0; round < 20; ++round) {
        wait(0.3 + round * 0.0017); // each time at another place within the frame
        const int before = watch->withoutMagenta;
        get(apiEndpointForLayer(show->identifier(), layer->identifier) + "/setLive");
        ASSERT_TRUE(eventually([&] { return watch->isMagenta.load(); }));
        worst = std::max(worst, watch->withoutMagenta - before + 1);
        layer->shutdownForced(true);
    }
    printf("at worst in frame %d after the request\n", worst);
    EXPECT_LE(worst, 2);
}

struct Crowd {
    std::atomic<bool> isAsking = true;
    std::atomic<int> answers = 0;
};

void askWithoutPause(const std::shared_ptr<Crowd>& crowd, const QUrl& url) {
    sendRequest({url}, Queue::global(), [crowd, url](const Result<HttpAnswer>& answer) {
        crowd->answers += answer && answer->isSuccess();
        if (crowd->isAsking) askWithoutPause(crowd, url);
    });
}

TEST_F(Remote, ACrowdMakesNoFrameLate) {
    constexpr double seconds = 10;
    const int alone = lateFramesIn(seconds);

    const std::vector<Listener> sockets(50);
    const auto crowd = std::make_shared<Crowd>();
    const QString layer = apiEndpointForLayer(show->identifier(), show->layers->layers()[1]->identifier);
    const QStringList paths{D, D + "/sources", layer + "/variants", layer + "/toggleLive"};
    for (int client = 0; client < 32; ++client)
        askWithoutPause(crowd, httpUrlForEndpoint(paths[client % paths.size()]));
    for (int stream = 0; stream < 4; ++stream)
        streamRequest({QUrl(httpUrlForEndpoint(D + "/picture?format=mjpeg"))}, Queue("stream"),
                      {[](auto&) {}, [](auto&) {}, [](auto&) {}});
    const int crowded = lateFramesIn(seconds);
    crowd->isAsking = false;
    printf("late frames in %.0f s: %d alone, %d with the crowd, which got %.0f answers a second\n", seconds, alone,
           crowded, crowd->answers / seconds);
    EXPECT_EQ(crowded, 0);
}

} // namespace
} // namespace vela::testing
