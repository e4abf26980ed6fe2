#include "Received.h"
#include "platform/capture/CaptureRun.h"
#include "platform/capture/SimulatedCameras.h"
#include "platform/threads/Locks.h"

#include <future>
#include <gtest/gtest.h>

namespace vela {
namespace {

using testing::Received;

struct CameraTest : ::testing::Test {
    std::shared_ptr<SimulatedCameras> cameras = std::make_shared<SimulatedCameras>();
    Ref<SimulatedCamera> camera =
        cameras->plugIn({.identity = {"one", "model", "Camera"}, .inputSources = {{"0", "Front"}, {"1", "Back"}}});
    Received received;
};

TEST_F(CameraTest, FollowsFormatAndInputWhileItRuns) {
    Token stream = camera->start(received.receiver());
    ASSERT_TRUE(received.awaitPicture({640, 360}, Qt::red));
    EXPECT_EQ(received.last->image->format(), PixelFormat::UYVY);

    ASSERT_TRUE(camera->setActiveFormat(camera->formats()[2]));
    ASSERT_TRUE(received.awaitPicture({1280, 720}, Qt::red));
    EXPECT_EQ(received.last->duration(), MediaTime(1, 30)) << "the rate stays where the format has it";
    EXPECT_FALSE(camera->setActiveFrameDurations({{1, 15}, {1, 15}}));
    ASSERT_TRUE(camera->setActiveFrameDurations({{1, 60}, {1, 60}}));
    ASSERT_TRUE(received.await([&] { return received.last->duration() == MediaTime(1, 60); }));

    ASSERT_TRUE(camera->setActiveInputSource("1"));
    ASSERT_TRUE(received.awaitPicture({640, 360}, Qt::red));
    EXPECT_EQ(camera->activeVideoMinFrameDuration(), MediaTime(1, 30));
    EXPECT_TRUE(received.errors.isEmpty());

    Received second;
    const Token other = camera->start(second.receiver());
    EXPECT_TRUE(second.awaitFault(CaptureFault::Busy));
    stream.reset();
    EXPECT_TRUE(second.awaitMore(1));
}

// As one whose controls hang on a slow cable: nobody waits for its answer.
TEST(CameraModes, AreSetWithoutWaitingAndGoBackWhenRefused) {
    struct SlowCamera : SimulatedCamera {
        using SimulatedCamera::SimulatedCamera;
        std::promise<Result<void>> answer;
        Result<void> applyMode(CameraControl, int) override { return answer.get_future().get(); }
    };
    const auto camera = make<SlowCamera>(
        SimulatedCamera::Description{.modes = {{CameraControl::Focus, {ModeLocked, ModeContinuousAuto}}}});
    ASSERT_TRUE(camera->setMode(CameraControl::Focus, ModeLocked));
    EXPECT_EQ(camera->focusMode(), ModeLocked);
    camera->answer.set_value(captureError(CaptureFault::Missing, {}));
    EXPECT_TRUE(testing::spinUntil([&] { return camera->focusMode() == ModeContinuousAuto; }, 30000));
}

TEST_F(CameraTest, ObserversHearOfThoseThatAreThereComeAndGo) {
    QStringList heard;
    Token watch = cameras->observe([&](auto& came) { heard += '+' + came->identity.uniqueID; },
                                   [&](auto& went) { heard += '-' + went->identity.uniqueID; });
    const auto second = cameras->plugIn({.identity = {"two"}});
    cameras->unplug(camera);
    cameras->unplug(camera);
    watch.reset();
    cameras->unplug(second);
    EXPECT_EQ(heard, QStringList({"+one", "+two", "-one"}));
    EXPECT_FALSE(camera->connected);
}

TEST(CaptureRun, TellsOfEachOutageOnceAndGivesUpWhenRefused) {
    Received received;
    std::atomic<int> tries = 0;
    const Token stream = CaptureRun::start("test", received.receiver(), [&](CaptureRun& run) -> Result<void> {
        const int number = ++tries;
        run.interrupt(); // spares the two seconds
        if (number == 4) {
            run.reportBrokenPicture();
            run.deliver(PixelBuffer::create({2, 2}));
            run.reportBrokenPicture();
        }
        return captureError(number < 4   ? CaptureFault::Busy
                            : number < 7 ? CaptureFault::Missing
                                         : CaptureFault::Refused,
                            {});
    });
    ASSERT_TRUE(received.awaitFault(CaptureFault::Refused));
    QList<CaptureFault> faults;
    for (auto& error : received.errors) faults += CaptureFault(error.code());
    using enum CaptureFault;
    EXPECT_EQ(faults, QList({Busy, BrokenPicture, Missing, Refused}));
    EXPECT_EQ(tries, 7);
}

TEST(CaptureRun, AStreamThatBreaksOffBeginsAnewAtOnce) {
    Received received;
    std::atomic<int> tries = 0;
    const Token stream = CaptureRun::start("test", received.receiver(), [&](CaptureRun& run) -> Result<void> {
        if (++tries == 1) run.deliver(PixelBuffer::create({2, 2}));
        return captureError(CaptureFault::Failed, {});
    });
    EXPECT_TRUE(testing::spinUntil([&] { return tries == 2; }, 1500));
    EXPECT_FALSE(testing::spinUntil([&] { return tries > 2; }, 500)) << "without a picture it waits";
}

TEST(CaptureRun, ASlowReceiverGetsTheNewestAndMayEndTheStreamFromItsQueue) {
    const Queue queue("receiver");
    Semaphore sent;
    Token stream;
    std::vector<int> widths;
    queue.sync([&] {
        auto dropped = [&](const SampleBufferRef& sample) { widths.push_back(-sample->image->width()); };
        auto picture = [&](const SampleBufferRef& sample) {
            widths.push_back(sample->image->width());
            stream.reset();
        };
        stream = CaptureRun::start("test", {queue, picture, {}, dropped}, [&](CaptureRun& run) -> Result<void> {
            for (int width = 1; width <= 5; ++width) run.deliver(PixelBuffer::create({width, 1}));
            sent.give();
            run.alarm().wait(-1, Seconds(600));
            run.deliver(PixelBuffer::create({6, 1}));
            return {};
        });
        sent.take();
    });
    for (int turn = 0; turn < 2; ++turn) queue.sync([] {});
    EXPECT_EQ(widths, std::vector({-4, 5}));
}

} // namespace
} // namespace vela
