#include "Stage.h"
#include "app/core/engines/ProgramClock.h"
#include "app/core/show/HYShowController.h"
#include "platform/testing/Testing.h"
#include "platform/threads/HostClock.h"

#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

constexpr uint64_t ms = 1'000'000, begin = 5000 * ms;

class Output : public HYProgramRenderingEngineDelegate {
public:
    void didRenderFrame(HYProgramRenderingEngine&, const RenderedFrameRef& frame) override {
        std::lock_guard lock(mutex_);
        frames_.push_back(frame);
    }
    std::vector<RenderedFrameRef> frames() {
        std::lock_guard lock(mutex_);
        return frames_;
    }
    bool waitForMore(size_t count) {
        return spinUntil([&, wanted = frames().size() + count] { return frames().size() >= wanted; }, 20000);
    }

private:
    std::mutex mutex_;
    std::vector<RenderedFrameRef> frames_;
};

struct Program : ::testing::Test, Stage {
    Program() {
        program->adjustFrameRate({1, 100});
        program->addProgramRenderingDelegate(output);
    }
    const Ref<Output> output = std::make_shared<Output>();
};

} // namespace

TEST(ProgramClock, ALatePictureStandsForTheSlotsThatItTook) {
    struct {
        int64_t end, copies, wake;
    } cases[] = {{-5, 1, 30}, {20, 1, 30}, {45, 1, 30}, {50, 1, 30}, {52, 2, 70}, {55, 2, 70}, {95, 3, 110}};
    for (auto [end, copies, wake] : cases) {
        ProgramClock clock;
        clock.start(begin, {1, 25});
        EXPECT_EQ(clock.slotsCovered(begin + end * ms), copies) << end;
        while (copies--) clock.advance();
        EXPECT_EQ(clock.wakeTime(), begin + wake * ms) << end;
    }
}

TEST(ProgramClock, NeitherDriftsNorJumps) {
    ProgramClock clock;
    clock.start(begin, {1001, 30000});
    for (int frame = 0; frame < 120'000; ++frame) clock.advance();
    EXPECT_EQ(clock.nextSlot(), begin + 4'004'000 * ms);

    clock.advance();
    clock.setFrameDuration({1, 50});
    EXPECT_EQ(clock.nextSlot(), begin + 4'004'020 * ms);
    EXPECT_DOUBLE_EQ(clock.masterTime(), 4004.02);

    clock.start(begin + 5'000'000 * ms, {1, 50});
    EXPECT_DOUBLE_EQ(clock.masterTime(), 5000);
}

TEST_F(Program, AFrameThatIsHeldUpIsRepeatedWithoutAGap) {
    program->startRendering();
    ASSERT_TRUE(output->waitForMore(2));
    {
        // The slot that has to wait is one of the next two at the latest.
        std::lock_guard lock(show->layers->renderingLock);
        ASSERT_TRUE(spinUntil([until = hostTime() + 60 * ms] { return hostTime() > until; }));
    }
    ASSERT_TRUE(output->waitForMore(10));
    program->stopRendering();
    ASSERT_TRUE(program->waitUntilStopped(20));

    const auto frames = output->frames();
    EXPECT_EQ(program->totalFrameCount(), frames.size());
    int repeats = 0;
    for (size_t i = 0; i < frames.size(); ++i) {
        EXPECT_EQ(frames[i]->presentationTimeStamp, MediaTime(int64_t(i), 100));
        EXPECT_EQ(frames[i]->hostTime, frames[0]->hostTime + i * 10 * ms);
        EXPECT_EQ(frames[i]->previousHostTime, frames[i]->hostTime - 10 * ms);
        repeats += i > 0 && frames[i]->pixelBuffer == frames[i - 1]->pixelBuffer;
    }
    EXPECT_GT(repeats, 0);
}

TEST_F(Program, APauseStopsTheFramesButNotTheTime) {
    program->startRendering();
    program->pauseRenderingWaitUntilPaused(false, 0);
    program->pauseRenderingWaitUntilPaused(true, 20);
    const size_t count = output->frames().size();
    ASSERT_GT(count, 0u);
    ASSERT_TRUE(spinUntil([&, then = show->masterRenderTime()] { return show->masterRenderTime() > then + 0.05; }));
    EXPECT_EQ(output->frames().size(), count);

    program->adjustFrameRate({1, 50});
    program->adjustFrameRate({0, 50});
    program->recalibrateWithSize({32, 18});
    program->unpauseRendering();
    ASSERT_TRUE(output->waitForMore(2));
    const auto frames = output->frames();
    EXPECT_EQ(frames[count]->presentationTimeStamp, MediaTime(int64_t(count), 100));
    EXPECT_EQ(frames.back()->duration, MediaTime(1, 50));
    EXPECT_EQ(frames.back()->pixelBuffer->size(), QSize(32, 18));
}

TEST_F(Program, OnlyWhatLastsMakesTheComputerTooSlow) {
    const auto isTold = [troubles = show->showController->troubles()] { return !troubles->isEmpty(); };
    const auto look = [&](std::initializer_list<double> loads) {
        for (const double load : loads) program->workLoad = load;
    };
    look({0.85, 1.4, 0.85});
    EXPECT_FALSE(spinUntil(isTold, 1500)) << "a layer has come on air";
    look({1.4, 1.2});
    EXPECT_TRUE(spinUntil(isTold, 20000));
    look({0.9, 1.1, 0.9});
    EXPECT_TRUE(isTold());
    look({0.9});
    EXPECT_FALSE(isTold());
}

TEST_F(Program, StartedAgainItDrawsItsLayersAndStampsFromZero) {
    addLiveLayer({}, "#ff0000");
    for (int run = 0; run < 2; ++run) {
        const size_t count = output->frames().size();
        program->startRendering();
        ASSERT_TRUE(output->waitForMore(2));
        program->stopRendering();
        ASSERT_TRUE(program->waitUntilStopped(20));
        EXPECT_EQ(output->frames()[count]->presentationTimeStamp, MediaTime::zero());
        EXPECT_EQ(colorOf(output->frames().back()->pixelBuffer), QColor(Qt::red));
    }
}

TEST(ShowEngine, EndsWithAShowThatNobodyStopped) {
    auto show = make<Show>();
    show->programRenderingEngine = make<HYProgramRenderingEngine>(show);
    show->previewRenderingEngine = make<HYPreviewRenderingEngine>(QSize(64, 36), show);
    const Weak<ShowEngine> program = show->programRenderingEngine, preview = show->previewRenderingEngine;
    for (const auto& engine : {program, preview}) engine.lock()->startRendering();
    show.reset();
    EXPECT_TRUE(spinUntil([&] { return program.expired() && preview.expired(); }, 20000));
}
