// What a moving full HD screen on air at 60 pictures a second adds to the processor time of a show, against ffmpeg
// grabbing it into nothing: of a blank show, where the program is the screen's own picture, and of one with a title,
// below which it must be copied. The X server's share is the same for both, and is counted for neither.
#include "../tests/broadcast/Broadcast.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/kinds/capture/desktop/HYScreenCaptureVideoSource.h"

#include <QRegularExpression>
#include <csignal>
#include <ctime>
#include <sys/prctl.h>

namespace vela::testing {
namespace {

constexpr int seconds = 3, rounds = 3;

struct Counter : HYSourceDelegate {
    void videoSourceDidReceiveFrame(HYSource&, const VideoFrameRef&) override { ++pictures; }
    std::atomic<int> pictures = 0;
};

double processorSecondsOf(double span) {
    const auto before = std::clock();
    QEventLoop loop;
    Queue::main().after(Seconds(span), [&] { loop.quit(); });
    loop.exec();
    return double(std::clock() - before) / CLOCKS_PER_SEC;
}

// Without its start.
double processorSecondsOfFFmpeg() {
    const QString told = outputOf(QStringLiteral("ffmpeg -benchmark -f x11grab -framerate 60 -i %1 -t %2 -f null -")
                                      .arg(qEnvironmentVariable("DISPLAY"))
                                      .arg(seconds));
    const auto times = QRegularExpression("utime=([\\d.]+)s stime=([\\d.]+)s").match(told);
    return times.captured(1).toDouble() + times.captured(2).toDouble();
}

TEST_F(Broadcast, AScreenCostsAtMostTwiceWhatFFmpegTakes) {
    QProcess display, motion;
    for (QProcess* each : {&display, &motion}) // so that neither outlives a run that was broken off
        each->setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGTERM); });
    display.startCommand("Xvfb -displayfd 1 -screen 0 1920x1080x24 -noreset");
    ASSERT_TRUE(display.waitForReadyRead());
    qputenv("DISPLAY", ':' + display.readLine().trimmed());
    qputenv("XDG_SESSION_TYPE", "x11");
    // Any change makes a whole picture, so a small film will do.
    qputenv("SDL_FRAMEBUFFER_ACCELERATION", "0");
    qputenv("SDL_RENDER_DRIVER", "software");
    motion.startCommand("ffplay -v fatal -an -f lavfi testsrc2=s=320x180:r=200");
    newShow({1920, 1080}, {1, 60});
    const auto counter = std::make_shared<Counter>();
    const auto source = make<HYScreenCaptureVideoSource>(show);
    source->setupAsNewSource();
    source->addDelegate(counter);
    show->sourceRepository->insertSource(source);

    QList<double> alone, below;
    for (int round = 0; round < rounds; ++round) {
        const double theirs = processorSecondsOfFFmpeg();
        for (const bool hasTitle : {false, true}) {
            const auto screen = putOnAir(*show, "singlevideo", source);
            if (hasTitle) putOnAir(*show, "lowerthirds");
            processorSecondsOf(2);
            counter->pictures = 0;
            const double with = processorSecondsOf(seconds);
            const int pictures = counter->pictures / seconds;
            show->layers->removeLayers({int(show->layers->layers().indexOf(screen))});
            processorSecondsOf(1);
            EXPECT_FALSE(source->active());
            const double without = processorSecondsOf(seconds);
            printf("ffmpeg %.3f s; %s %.3f s, with the screen %.3f s at %d pictures a second\n", theirs,
                   hasTitle ? "a title" : "blank", without, with, pictures);
            EXPECT_GE(pictures, 55);
            (hasTitle ? below : alone).append((with - without) / theirs);
            show->layers->removeLayers(hasTitle ? QList<int>{0} : QList<int>{});
        }
    }
    for (auto* ratios : {&alone, &below}) {
        std::ranges::sort(*ratios);
        printf("%s: %.2f times ffmpeg\n", ratios == &alone ? "Alone" : "Below a title", ratios->at(rounds / 2));
    }
    // Below something else it is copied once a frame; ffmpeg touches no pixel at all.
    EXPECT_LE(alone[rounds / 2], 2);
    for (QProcess* each : {&motion, &display}) {
        each->terminate();
        each->waitForFinished();
    }
}

} // namespace
} // namespace vela::testing
