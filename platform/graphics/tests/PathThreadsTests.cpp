#include "platform/graphics/Canvas.h"

#include <gtest/gtest.h>

using namespace vela;

// A path that is drawn for the first time is worked out by Qt on the way, while all bands are at it.
TEST(Canvas, NoBandMissesANewPath) {
    for (int frame = 0; frame < 200; ++frame) {
        QPainterPath comb(QPointF(10, 0));
        for (int i = 0; i < 2000; ++i) comb.lineTo(i % 2 ? 40 : 41, i * 0.27);
        comb.lineTo(10, 540);
        comb.closeSubpath();
        Canvas canvas({960, 540});
        canvas.fill(comb, Qt::red);
        const QImage picture = PixelBuffer::image(canvas.finish());
        for (int y = 1; y < 538; ++y)
            ASSERT_EQ(picture.pixel(20, y), 0xffff0000) << "row " << y << " of frame " << frame;
    }
}
