#include "Pictures.h"
#include "platform/graphics/LayerTree.h"

#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

TEST(LayerTree, DrawsNestedLayers) {
    auto root =
        std::make_shared<LayerTree>(LayerLook{.frame = {10, 10, 80, 80}, .background = Qt::red, .cornerRadius = 20});
    auto inner = std::make_shared<LayerTree>(
        LayerLook{.frame = {40, 40, 40, 40}, .contents = Image::color(Qt::blue), .opacity = 0.5});
    root->addSublayer(inner);
    root->addSublayer(inner); // once all the same
    root->addSublayer(root);
    auto draw = [&] {
        Canvas canvas({100, 100});
        root->draw(canvas);
        return canvas.finish();
    };
    auto picture = draw();
    EXPECT_EQ(pixel(picture, 11, 11), 0u); // the round corner
    EXPECT_EQ(pixel(picture, 30, 30), 0xffff0000);
    EXPECT_NEAR(int(pixel(picture, 60, 60) & 255), 128, 1);
    EXPECT_EQ(pixel(picture, 88, 88), 0u); // cut by the layer below
    inner->setFrame({0, 0, 0, 0});
    EXPECT_EQ(pixel(draw(), 60, 60), 0xffff0000);
}
