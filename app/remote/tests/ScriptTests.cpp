// What scripts and panels rely on through an evening.
#include "RemoteTest.h"
#include "app/core/rendering/NMVideoFrame.h"

#include <future>

namespace vela::testing {
namespace {

using Scripts = RemoteTest;

// Takes its time to be drawn, as a large picture does.
struct SlowFrame : NMVideoFrame {
    explicit SlowFrame(const std::shared_future<void>& drawn) : drawn(drawn) {}
    Image videoFrame() const override { return drawn.wait(), Image(); }
    QSize videoSize() const override { return {16, 9}; }
    PixelBufferRef imageBuffer() const override { return nullptr; }
    const std::shared_future<void> drawn;
};

TEST_F(Scripts, APressDoesNotWaitForPictures) {
    const auto source = addPicture(show, "Wall", {16, 9}, Qt::red);
    ASSERT_TRUE(eventually([&] { return source->videoFrame() != nullptr; }));
    std::promise<void> drawn;
    source->scheduleVideoFrame(std::make_shared<SlowFrame>(drawn.get_future().share()));
    const QString picture = apiEndpointForSource(show->identifier(), source->identifier()) + "/picture";
    int pictures = 0;
    bool isPressed = false;
    for (int client = 0; client < 8; ++client)
        sendRequest({QUrl(httpUrlForEndpoint(picture))}, Queue::main(), [&](const auto&) { ++pictures; });
    sendRequest({QUrl(httpUrlForEndpoint(D))}, Queue::main(), [&](const auto&) { isPressed = true; });
    EXPECT_TRUE(spinUntil([&] { return isPressed; }, 30000));
    drawn.set_value();
    EXPECT_TRUE(eventually([&] { return pictures == 8 && isPressed; }));
}

} // namespace
} // namespace vela::testing
