#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/show/Show.h"
#include "app/kinds/zoom/HYZoomSource.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

namespace vela {
namespace {

TEST(ZoomSource, ShowsAPlaceholderAndKeepsWhatWasStored) {
    QVariantMap stored{
        {"identifier", "guest.1"}, {"name", "Ada"}, {"gain", 0.5}, {"participant", QVariantMap{{"id", 7}}}};
    const auto show = make<Show>();
    const auto source = make<HYZoomSource>(show);
    source->setIdentifier("guest.1");
    ASSERT_TRUE(source->setupWithProperties(stored));
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    EXPECT_TRUE(testing::spinUntil([&] { return source->getVideoFrameForTime(0) != nullptr; }));
    EXPECT_EQ(source->dictionaryRepresentation(), stored);

    source->setName("Grace");
    stored["name"] = "Grace";
    EXPECT_EQ(source->dictionaryRepresentation(), stored);
    source->cleanup();
}

} // namespace
} // namespace vela
