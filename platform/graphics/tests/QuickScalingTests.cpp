#include "Pictures.h"
#include "platform/graphics/QuickScaling.h"

#include <gtest/gtest.h>

namespace vela {

// Above, single pixels that only a true mean turns grey; below, a colour that lets half through.
TEST(QuickScaling, KeepsPlacesAndColoursAndMixesFineDetail) {
    const QRgb veil = qRgba(128, 0, 64, 128);
    QImage image(321, 181, QImage::Format_ARGB32_Premultiplied);
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            image.setPixel(x, y, y >= 90 ? veil : (x + y) % 2 ? 0xffffffff : 0xff000000);
    for (const QSize size : {QSize(160, 90), QSize(100, 56), QSize(33, 19)}) {
        const QImage scaled = PixelBuffer::image(quicklyScaled(PixelBuffer::fromImage(image), size));
        ASSERT_EQ(scaled.size(), size);
        EXPECT_NEAR(qGreen(scaled.pixel(size.width() - 1, size.height() / 4)), 128, 1);
        EXPECT_EQ(scaled.pixel(size.width() / 2, size.height() - 1), veil);
    }
}

TEST(QuickScaling, MakesWhatHasNoAlphaOpaque) {
    const PixelBufferRef opaque = testing::sample({320, 180}).pixels(), bare = testing::withoutAlpha(opaque);
    for (const QSize size : {QSize(320, 180), QSize(300, 170), QSize(160, 90), QSize(33, 19)})
        EXPECT_EQ(testing::difference(quicklyScaled(bare, size), quicklyScaled(opaque, size)), 0) << size.width();
}

} // namespace vela
