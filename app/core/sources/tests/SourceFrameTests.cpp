#include "ProbeSource.h"
#include "platform/frames/PixelConversion.h"
#include "platform/threads/Locks.h"

#include <thread>

using namespace vela;
using namespace vela::testing;

namespace {

double secondsOf(const VideoFrameRef& frame) {
    return frame ? frame->presentationTimestamp().seconds() : -1;
}

QColor colorOf(const VideoFrameRef& frame) {
    return frame->videoFrame().toImage().pixelColor(2, 2);
}

bool shows(const HYSource& source, double seconds) {
    return spinUntil([&] { return secondsOf(source.videoFrame()) == seconds; }, 30000);
}

Ref<ProbeSource> activeSource() {
    auto source = make<ProbeSource>();
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    return source;
}

struct Listener : HYSourceDelegate {
    void videoSourceDidReceiveFrame(HYSource&, const VideoFrameRef&) override { ++received; }
    void videoSourceDidScheduleFrame(HYSource&, const VideoFrameRef& frame) override {
        std::lock_guard lock(mutex);
        times.append(secondsOf(frame));
        thread = std::this_thread::get_id();
    }
    QList<double> scheduled() {
        std::lock_guard lock(mutex);
        return times;
    }
    std::atomic<int> received = 0;
    std::mutex mutex;
    QList<double> times;
    std::atomic<std::thread::id> thread;
};

// A source whose filter takes as long as the test wants for its first frame.
struct SlowFilter {
    explicit SlowFilter(bool hasPace = true) {
        source->hasPace = hasPace;
        mask->whenAsked = [this] {
            if (isFirst.exchange(false)) entered.give(), gate.take();
        };
        source->addFilter("mask")->setSource(mask, "mask");
        source->addDelegate(listener);
        source->setVideoFrameAndApplyFilter(frameAt(1));
        EXPECT_TRUE(entered.takeWithin(Seconds(30)));
    }
    ~SlowFilter() { source->cleanup(); }
    Semaphore entered, gate;
    std::atomic<bool> isFirst = true;
    const Ref<ProbeSource> source = activeSource(), mask = make<ProbeSource>();
    const Ref<Listener> listener = std::make_shared<Listener>();
};

} // namespace

TEST(SourceFrames, AnInactiveSourceOnlyTellsOfThem) {
    const auto source = make<ProbeSource>();
    const auto listener = std::make_shared<Listener>();
    source->addDelegate(listener);
    source->setVideoFrameAndApplyFilter(frameAt(1));
    EXPECT_EQ(listener->received, 1);
    EXPECT_EQ(secondsOf(source->unfilteredVideoFrame()), 1);
    EXPECT_FALSE(source->getVideoFrameForTime(1));
    source->hasPace = false;
    for (const double time : {2, 3}) source->setVideoFrameAndApplyFilter(frameAt(time));
    EXPECT_EQ(secondsOf(source->getVideoFrameForTime(2)), 3);
    source->setVideoFrameAndApplyFilter(nullptr);
    EXPECT_FALSE(source->getVideoFrameForTime(2));
}

TEST(SourceFrames, AreConvertedBeforeAnybodyDrawsThem) {
    const auto source = activeSource();
    const auto listener = std::make_shared<Listener>();
    source->addDelegate(listener);
    const auto pixels = convertedPixels(frameAt(0)->imageBuffer(), PixelFormat::RGBA);
    const auto frame = std::make_shared<NMCoreVideoFrame>(pixels);
    source->setVideoFrameAndApplyFilter(frame);
    ASSERT_TRUE(spinUntil([&] { return listener->scheduled().size() == 1; }));
    EXPECT_NE(listener->thread.load(), std::this_thread::get_id());
    EXPECT_EQ(source->getVideoFrameForTime(0), frame);
    EXPECT_TRUE(pixels->derived(int(PixelFormat::BGRA), [] { return nullptr; }));
}

TEST(SourceFilters, ChangePictureAndSizeFromTheFirstFrameOn) {
    const auto source = activeSource();
    source->addFilter("mono");
    const auto crop = source->addFilter("crop");
    crop->setValue(50, "left");
    source->setVideoFrameAndApplyFilter(frameAt(1));
    ASSERT_TRUE(shows(*source, 1));
    EXPECT_EQ(source->videoFrame()->videoSize(), QSize(16, 16));
    EXPECT_EQ(colorOf(source->videoFrame()).alpha(), 255);
    EXPECT_EQ(colorOf(source->videoFrame()).red(), colorOf(source->videoFrame()).blue());
    EXPECT_FALSE(crop->hasChanged());

    crop->setValue(50, "top");
    source->setVideoFrameAndApplyFilter(frameAt(2));
    ASSERT_TRUE(shows(*source, 2));
    EXPECT_EQ(source->videoFrame()->videoSize(), QSize(16, 8));

    // The last filter takes the thread along; on the next one it goes on as it was.
    source->filterChain().moveFilterFromIndex(0, 7);
    EXPECT_EQ(source->filters.at(0), crop);
    while (source->filterChain().removeFilterAtIndex(0)) {
    }
    source->setVideoFrameAndApplyFilter(frameAt(3));
    EXPECT_EQ(source->videoFrame()->videoSize(), QSize(32, 16));
    source->filterChain().addFilter(crop, 0);
    source->setVideoFrameAndApplyFilter(frameAt(4));
    ASSERT_TRUE(shows(*source, 4));
    EXPECT_EQ(source->videoFrame()->videoSize(), QSize(16, 8));
    EXPECT_EQ(colorOf(source->videoFrame()), QColor(Qt::red));
}

TEST(SourceFilters, TheLastPictureFollowsThemWhileItsProducerStandsStill) {
    for (const bool hasPace : {true, false}) {
        const auto source = activeSource(), mask = activeSource();
        source->hasPace = hasPace;
        const auto listener = std::make_shared<Listener>();
        source->addDelegate(listener);
        double time = 100;
        const auto next = [&] {
            source->cycleWithLayerTime(time += 0.04, 0.04);
            return source->getVideoFrameForTime(time);
        };
        const auto becomes = [&](QSize size) { return spinUntil([&] { return next()->videoSize() == size; }, 20000); };
        source->setVideoFrameAndApplyFilter(frameAt(1));
        ASSERT_TRUE(spinUntil([&] { return bool(next()); }));
        const auto crop = source->addFilter("crop");
        crop->setValue(50, "left");
        EXPECT_TRUE(becomes({16, 16}));
        crop->setValue(75, "left");
        EXPECT_TRUE(becomes({8, 16}));
        source->addFilter("rotate");
        EXPECT_TRUE(becomes({16, 8}));
        source->filterChain().moveFilterFromIndex(0, 1);
        EXPECT_TRUE(becomes({4, 32}));
        while (source->filterChain().removeFilterAtIndex(0)) {
        }
        EXPECT_TRUE(becomes({32, 16}));

        const auto masking = source->addFilter("mask");
        masking->setValue(1, "by"); // brightness
        masking->setSource(mask, "mask");
        const auto shows = [&](int alpha) {
            return spinUntil([&] { return colorOf(next()).alpha() == alpha; }, 20000);
        };
        EXPECT_TRUE(shows(255));
        mask->setVideoFrameAndApplyFilter(frameAt(1, Qt::black));
        EXPECT_TRUE(shows(0));
        mask->setVideoFrameAndApplyFilter(frameAt(2, Qt::white));
        EXPECT_TRUE(shows(255));

        spinUntil([] { return false; }, 200);
        const auto drawn = listener->scheduled().size();
        for (int i = 0; i < 50; ++i) next();
        spinUntil([] { return false; }, 200);
        EXPECT_EQ(listener->scheduled().size(), drawn) << "nothing has changed";
    }
}

TEST(SourceFilters, ASlowOneDropsFramesButNeitherTheLastNorTheProducersTime) {
    SlowFilter slow;
    for (int time = 2; time <= 10; ++time) slow.source->setVideoFrameAndApplyFilter(frameAt(time));
    EXPECT_EQ(slow.source->getPerformanceData()["DroppedFramesByFiltering"], 8);
    slow.gate.give();
    EXPECT_TRUE(spinUntil([&] { return slow.listener->scheduled() == QList<double>{1, 10}; }));
    EXPECT_GT(slow.source->getPerformanceData()["FiltersRenderTime"].toDouble(), 0);
}

TEST(SourceFilters, ARestartDropsWhatIsOnItsWayUnlessItIsAStillPicture) {
    for (const bool hasPace : {true, false}) {
        SlowFilter slow(hasPace);
        slow.source->resetScheduledFrameBuffer();
        slow.source->setVideoFrameAndApplyFilter(frameAt(2));
        slow.gate.give();
        const QList<double> expected = hasPace ? QList<double>{2} : QList<double>{1, 2};
        EXPECT_TRUE(spinUntil([&] { return slow.listener->scheduled() == expected; }));
    }
}

TEST(SourceFilters, ComeAndGoWhileFramesFlow) {
    auto source = activeSource();
    const auto listener = std::make_shared<Listener>();
    source->addDelegate(listener);
    const auto crop = source->addFilter("crop");
    crop->setValue(50, "left");
    {
        std::jthread producer([&](std::stop_token stop) {
            for (int time = 1; !stop.stop_requested(); ++time) {
                source->setVideoFrameAndApplyFilter(frameAt(time));
                source->getVideoFrameForTime(time);
                std::this_thread::sleep_for(std::chrono::microseconds(200));
            }
        });
        const auto isWide = [&](int width) {
            return spinUntil(
                [&] { return source->videoFrame() && source->videoFrame()->videoSize().width() == width; });
        };
        for (int round = 0; round < 30; ++round) {
            ASSERT_TRUE(isWide(16));
            source->deactivateForRenderingTarget(HYRenderingTargetProgram);
            source->filterChain().removeFilterAtIndex(0);
            source->activateForRenderingTarget(HYRenderingTargetProgram);
            if (round % 2) {
                ASSERT_TRUE(isWide(32));
            }
            source->filterChain().addFilter(crop, 0);
        }
    }
    // Dropped without a cleanup, with frames under way.
    const Weak<ProbeSource> weak = std::exchange(source, nullptr);
    EXPECT_TRUE(spinUntil([&] { return weak.expired() && !crop->renderedOnce(); }));
}
