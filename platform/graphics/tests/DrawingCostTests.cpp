#include "platform/graphics/Canvas.h"
#include "platform/graphics/DrawingCost.h"

#include <gtest/gtest.h>

using namespace vela;

TEST(DrawingCost, GoesToWhoeverRecordedWhatIsCarriedOut) {
    const auto covered = std::make_shared<DrawingCost>(), below = std::make_shared<DrawingCost>(),
               above = std::make_shared<DrawingCost>();
    Canvas canvas(QSize(640, 360));
    const auto fill = [&](const std::shared_ptr<DrawingCost>& cost, const QColor& color) {
        const DrawingCost::Scope scope(cost);
        canvas.fill(QRectF(0, 0, 640, 360), color);
    };
    fill(covered, QColor(255, 0, 0, 128));
    fill(below, Qt::blue);
    const Image soFar = canvas.picture();
    fill(above, QColor(0, 255, 0, 128));
    EXPECT_EQ(below->nanoseconds, 0u);

    soFar.pixels();
    const uint64_t costOfBelow = below->nanoseconds;
    EXPECT_GT(costOfBelow, 0u);
    EXPECT_EQ(above->nanoseconds, 0u);

    canvas.finish();
    EXPECT_GT(above->nanoseconds, 0u);
    EXPECT_EQ(below->nanoseconds, costOfBelow);
    EXPECT_EQ(covered->nanoseconds, 0u);
}
