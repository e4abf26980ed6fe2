#include "app/base/uikit/controls/views/HYGraphView.h"

#include <gtest/gtest.h>
#include <limits>

namespace vela {

TEST(HYGraphView, FitsTheSeriesIntoItsPoints) {
    struct {
        int points;
        std::optional<double> top;
        QList<double> values;
        QList<double> heights;
    } cases[] = {
        {3, 4, {1, 2, 4}, {0.25, 0.5, 1}},
        {4, 10, {5}, {0, 0, 0, 0.5}}, // a short series grows from the right
        {2, 1, {0.5, 0, 1}, {0.5, 0}},
        {2, {}, {1, 2}, {1 / 2.1, 2 / 2.1}},
        {1, {}, {}, {0, 0}},
        {2, 0, {0, 1}, {0, 0}},
        {2, 1, {-1, std::numeric_limits<double>::quiet_NaN()}, {0, 0}},
    };
    for (const auto& [points, top, values, heights] : cases) {
        HYGraphView graph;
        graph.numberOfDataPoints = points;
        graph.setMaxValue(top);
        graph.updateWith(values);
        ASSERT_EQ(graph.normalizedPoints().size(), heights.size());
        for (int i = 0; i < heights.size(); ++i) {
            EXPECT_DOUBLE_EQ(graph.normalizedPoints()[i].y(), heights[i]);
            EXPECT_DOUBLE_EQ(graph.normalizedPoints()[i].x(), double(i) / double(heights.size() - 1));
        }
    }
}

} // namespace vela
