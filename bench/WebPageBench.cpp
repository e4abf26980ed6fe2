// How many frames of a recorded show are late when a web page is added: the first one, which opens the engine here, and
// another. The application opens the engine at its launch.
#include "../tests/broadcast/Broadcast.h"
#include "LateFrames.h"
#include "Waiting.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/kinds/capture/web/HYWebBrowserSource.h"
#include "platform/testing/LocalServer.h"
#include "platform/threads/HostClock.h"

namespace vela::testing {
namespace {

TEST_F(Broadcast, AWebPageHoldsUpNoFrameOnceTheEngineIsOpen) {
    constexpr int rate = 60;
    const LocalServer server([](const LocalServer::Request&, LocalServer::Client& client) {
        client.answer(200, "<!doctype html><body style='background: lime'>", {"Content-Type: text/html"});
    });
    newShow({1920, 1080}, {1, rate});
    fillReferenceShow(show, referenceFilm(clips, "main", {1920, 1080}, rate, 440),
                      referenceFilm(clips, "small", {1920, 1080}, rate, 3000));
    const auto recording = addRecording(*show, folder.path(), "page.mov");
    wait(2);
    startShow();
    ASSERT_TRUE(runs(*recording, 2 * rate));
    const auto frames = std::make_shared<LateFrames>();
    show->programRenderingEngine->addProgramRenderingDelegate(frames);

    for (const QString which : {"first", "second"}) {
        const auto page = make<HYWebBrowserSource>(show);
        page->setupAsNewSource();
        page->originalWebViewSize = QSize(1280, 720);
        page->websiteURL = server.url("/");
        const int late = frames->late;
        const double begin = hostSeconds();
        show->sourceRepository->insertSource(page);
        putOnAir(*show, "pipwindow", page);
        ASSERT_TRUE(eventually([&] { return page->videoFrame() != nullptr; }));
        const double shown = hostSeconds() - begin;
        wait(2);
        printf("The %s page: %d late frames, shown after %.1f s\n", qPrintable(which), frames->late - late, shown);
        EXPECT_TRUE(which == "first" || frames->late == late);
    }
    stopShow();
}

} // namespace
} // namespace vela::testing
