#include "platform/frames/PictureRotation.h"

#include <QTransform>
#include <gtest/gtest.h>

using namespace vela;

TEST(PictureRotation, TurnsEachPixelToItsPlace) {
    // 70 x 40, larger than a tile; each pixel names its place.
    auto picture = PixelBuffer::create({70, 40});
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 70; ++x) reinterpret_cast<uint32_t*>(picture->row(y))[x] = uint32_t(y * 100 + x);
    picture->attachments.colorSpace = "P3";
    const struct {
        QTransform transform;
        VideoOrientation orientation;
        QSize size;
        uint32_t topLeft, topRight;
    } cases[] = {{QTransform(0, 1, -1, 0, 0, 0), VideoOrientation::QuarterClockwise, {40, 70}, 3900, 0},
                 {QTransform(0, -1, 1, 0, 0, 0), VideoOrientation::QuarterCounterclockwise, {40, 70}, 69, 3969},
                 {QTransform(), VideoOrientation::Upright, {70, 40}, 0, 69},
                 {QTransform(-1, 0, 0, -1, 0, 0), VideoOrientation::Half, {70, 40}, 3969, 3900}};
    for (auto& [transform, orientation, size, topLeft, topRight] : cases) {
        EXPECT_EQ(videoOrientation(transform), orientation);
        auto turned = rotatePixelBuffer(picture, orientation);
        ASSERT_TRUE(turned);
        EXPECT_EQ(turned->size(), size);
        const auto* top = reinterpret_cast<const uint32_t*>(turned->row(0));
        EXPECT_EQ(top[0], topLeft);
        EXPECT_EQ(top[size.width() - 1], topRight);
        EXPECT_EQ(turned->attachments.colorSpace, "P3");
    }
    EXPECT_EQ(videoOrientation(QTransform().rotate(45)), VideoOrientation::Unknown);
    EXPECT_EQ(videoOrientation(QTransform().rotate(-90).rotate(-90)), VideoOrientation::Half);
}

// Phones write that into films of their front camera. The upper edge must be above, mirrored or not.
TEST(PictureRotation, KeepsMirroredFilmsUpright) {
    const std::pair<QTransform, VideoOrientation> cases[] = {
        {QTransform(-1, 0, 0, 1, 0, 0), VideoOrientation::Upright},
        {QTransform(1, 0, 0, -1, 0, 0), VideoOrientation::Half},
        {QTransform(0, 1, 1, 0, 0, 0), VideoOrientation::QuarterClockwise},
        {QTransform(0, -1, -1, 0, 0, 0), VideoOrientation::QuarterCounterclockwise}};
    for (const auto& [transform, orientation] : cases) EXPECT_EQ(videoOrientation(transform), orientation);
}

TEST(PictureRotation, RefusesWhatItCannotTurn) {
    for (auto format : {PixelFormat::UYVY, PixelFormat::NV12})
        EXPECT_FALSE(rotatePixelBuffer(PixelBuffer::create({16, 16}, format), VideoOrientation::Half));
    EXPECT_FALSE(rotatePixelBuffer(PixelBuffer::create({16, 16}), VideoOrientation::Unknown));
    EXPECT_FALSE(rotatePixelBuffer(nullptr, VideoOrientation::Half));
}
