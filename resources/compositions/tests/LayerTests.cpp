#include "composition/CompositionRenderer.h"
#include "data/Bundle.h"
#include "frames/PixelBuffer.h"

#include <gtest/gtest.h>

using namespace vela;

namespace {

bool isEmpty(const PixelBufferRef& picture) {
    for (int y = 0; y < picture->height(); ++y)
        for (int x = 0; x < picture->width(); ++x)
            if (picture->row(y)[x * 4 + 3]) return false;
    return true;
}

} // namespace

// In each of its styles, on both sides: not a line stays in the picture.
TEST(LowerThird, IsSeenOnlyOnAir) {
    const auto composition = Composition::fromFile(Bundle::main().resource("LowerThirds", "qtz", "Compositions"));
    ASSERT_TRUE(composition);
    for (int style = 0; style < 8; ++style) {
        CompositionRenderer renderer(composition);
        ASSERT_TRUE(renderer.setValue(style / 2, "hyGroup_Style__Style"));
        ASSERT_TRUE(renderer.setValue(style % 2, "hyGroup_Style__Side"));
        double time = 0;
        for (const bool isOnAir : {false, true, false}) {
            renderer.setValue(isOnAir, "hyIn_OnAir");
            PixelBufferRef picture;
            for (int i = 0; i < 60; ++i, time += 1.0 / 30) picture = renderer.renderImage({1920, 1080}, time);
            EXPECT_EQ(isEmpty(picture), !isOnAir) << "style " << style / 2 << ", side " << style % 2;
        }
    }
}
