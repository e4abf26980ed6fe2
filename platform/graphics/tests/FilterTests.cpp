#include "Pictures.h"
#include "platform/graphics/Filters.h"

#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;
using namespace vela::filters;

namespace {

uint32_t one(uint32_t color, const FilterRef& filter) {
    auto picture = PixelBuffer::create({1, 1});
    *reinterpret_cast<uint32_t*>(picture->bytes()) = color;
    return pixel(Image(PixelBufferRef(picture)).filtered(filter).pixels(), 0, 0);
}

} // namespace

TEST(Filters, ChangeColours) {
    const std::array<std::array<float, 5>, 4> swap = {
        {{0, 0, 1, 0, 0}, {0, 1, 0, 0, 0}, {1, 0, 0, 0, 0}, {0, 0, 0, 0.5, 0}}};
    struct {
        const char* name;
        FilterRef filter;
        uint32_t from, to;
    } cases[] = {
        {"nothing changed", colorControls(0, 1, 1), 0xff336699, 0xff336699},
        {"nothing changed in half", colorControls(0, 1, 1), 0x80336600, 0x80336600},
        {"brighter", colorControls(0.2, 1, 1), 0xff000000, 0xff333333},
        {"more contrast", colorControls(0, 2, 1), 0xffc04080, 0xffff0080},
        {"no colour", colorControls(0, 1, 0), 0xff00ff00, 0xffb6b6b6},
        {"matrix", colorMatrix(swap), 0xffff8000, 0x80004080},
        {"tint", multiply(QColor(255, 128, 0, 128)), 0xffffffff, 0x80804000},
        {"gamma", filters::gamma(2), 0xff808080, 0xff404040},
        {"gamma in half", filters::gamma(2), 0x80404040, 0x80202020},
        {"exposure", exposure(1), 0xff204080, 0xff4080ff},
        {"hue all around", hue(360), 0xff336699, 0xff336699},
        {"mono", mono(), 0xff0000ff, 0xff121212},
        {"invert", invert(), 0xff00ff40, 0xffff00bf},
        {"invert leaves nothing alone", invert(), 0x00000000, 0x00000000},
        {"threshold", threshold(0.5), 0xff00ff00, 0xffffffff},
        {"threshold below", threshold(0.5), 0xffff0000, 0xff000000},
        {"posterize", posterize(2), 0xff7f80ff, 0xff00ffff},
        {"alpha from light", luminanceToAlpha(), 0xff000000, 0x00000000},
        {"key clears its colour", chromaKey(QColor(0, 200, 50), 0.4, 0.2), 0xff00c832, 0x00000000},
        {"key clears its shade", chromaKey(QColor(0, 200, 50), 0.4, 0.2), 0xff006419, 0x00000000},
        {"key keeps skin", chromaKey(QColor(0, 200, 50), 0.4, 0.2), 0xffd0a080, 0xffd0a080},
        {"key keeps grey", chromaKey(QColor(0, 200, 50), 0.4, 0.2), 0xff808080, 0xff808080},
        {"dark goes", lumaKey(0.3, 0.6), 0xff202020, 0x00000000},
        {"light stays", lumaKey(0.3, 0.6), 0xffe0e0e0, 0xffe0e0e0},
        {"light goes", lumaKey(0.3, 0.6, true), 0xffe0e0e0, 0x00000000},
    };
    for (auto& [name, filter, from, to] : cases) {
        uint32_t got = one(from, filter);
        for (int shift = 0; shift < 32; shift += 8)
            EXPECT_NEAR(int(got >> shift & 255), int(to >> shift & 255), 1) << name << std::hex << " " << got;
    }
}

TEST(Filters, KeyARealClothAndLeaveOtherColours) {
    const struct {
        QColor key, cloth;
        std::vector<QRgb> others;
    } cases[] = {
        {{0, 177, 64}, {62, 170, 88}, {0xffeed027, 0xff008080, 0xff2050c0, 0xffd0a080, 0xffffffff, 0xff101010}},
        {{0, 71, 187}, {45, 90, 180}, {0xffeed027, 0xff008080, 0xff30a040, 0xffd0a080, 0xffc030c0}},
        {Qt::black, Qt::black, {0xff808080, 0xffc00000}}};
    for (const auto& [color, cloth, others] : cases) {
        SCOPED_TRACE(qPrintable(color.name()));
        const FilterRef key = chromaKey(color, 0.6, 0.35);
        for (const double light : {0.6, 1.0, 1.3}) {
            for (const int noise : {-4, 0, 4}) {
                const auto lit = [&](int value, int more) { return std::max(0, int(value * light) + more); };
                EXPECT_EQ(one(qRgb(lit(cloth.red(), noise), lit(cloth.green(), -noise), lit(cloth.blue(), noise)), key),
                          0)
                    << light << " " << noise;
            }
        }
        for (const QRgb other : others) EXPECT_EQ(one(other, key), other);
    }
    // Brown hair that covers more and more of a pixel comes softly, and is never green.
    int before = 0;
    for (const double hair : {0.5, 0.6, 0.7, 0.9}) {
        const auto mixed = [&](int cloth, int brown) { return int(std::lerp(cloth, brown, hair)); };
        const QRgb got = one(qRgb(mixed(62, 70), mixed(170, 45), mixed(88, 30)), chromaKey({0, 177, 64}, 0.6, 0.35));
        EXPECT_GT(qAlpha(got), before) << hair;
        EXPECT_LE(qGreen(got), qRed(got) + 1) << hair;
        before = qAlpha(got);
    }
    EXPECT_EQ(before, 255);
}

// A blurred edge is the integral of the bell curve, at any radius and so also where a smaller picture is used.
TEST(Filters, BlurIsTrueToItsRadius) {
    for (double radius : {0.8, 3., 4.5, 12., 40.}) {
        int side = int(radius * 10) + 20;
        Image wall = Image::color(Qt::white).cropped({0, 0, double(side), double(side)});
        Image blurred = wall.filtered(gaussianBlur(radius));
        EXPECT_NEAR(blurred.extent().left(), -std::ceil(radius * 3), 0.1);
        Raster raster = blurred.raster();
        for (double distance : {-1.5, -0.5, 0.5, 1.0, 2.0}) {
            int x = int(std::floor(distance * radius));
            double wanted = 127.5 * (1 + std::erf((x + 0.5) / radius / std::sqrt(2.)));
            EXPECT_NEAR(int(pixel(raster.buffer, x - raster.origin.x(), side / 2 - raster.origin.y()) >> 24), wanted, 5)
                << radius << " at " << x;
        }
        EXPECT_EQ(pixel(raster.buffer, side / 2 - raster.origin.x(), side / 2 - raster.origin.y()), 0xffffffff);
        Image kept = wall.filtered(gaussianBlur(radius, true));
        EXPECT_EQ(kept.extent(), wall.extent());
        EXPECT_EQ(pixel(kept.pixels(), 0, 0), 0xffffffff) << radius;
    }
}

TEST(Filters, ChangeShapes) {
    Image picture = sample({64, 48});
    auto at = [&](int x, int y) { return pixel(picture.pixels(), x, y); };
    struct {
        const char* name;
        FilterRef filter;
        QRectF extent;
        QPoint point; // in the result's pixels
        uint32_t color;
    } cases[] = {
        {"crop", crop({10, 20, 100, 5}), {10, 20, 54, 5}, {0, 0}, at(10, 20)},
        {"mirror", mirror(Mirror::Horizontal), {0, 0, 64, 48}, {0, 3}, at(63, 3)},
        {"mirror both", mirror(Mirror::Both), {0, 0, 64, 48}, {63, 47}, at(0, 0)},
        {"turn right", rotate(1), {0, 0, 48, 64}, {47, 0}, at(0, 0)},
        {"turn left", rotate(-1), {0, 0, 48, 64}, {0, 63}, at(0, 0)},
        {"dark corner", vignette(1, 0.5), {0, 0, 64, 48}, {0, 0}, 0xff000000},
        {"light middle", vignette(1, 0.5), {0, 0, 64, 48}, {30, 22}, at(30, 22)},
        {"shadow", dropShadow(Qt::black, {20, 20}, 1), {-0, 0, 87, 71}, {70, 60}, 0xff000000},
        {"motion", motionBlur(20, 0), {-10, 0, 84, 48}, {0, 0}, 0},
    };
    for (auto& [name, filter, extent, point, color] : cases) {
        Image image = picture.filtered(filter);
        EXPECT_LE(std::abs(image.extent().x() - extent.x()) + std::abs(image.extent().width() - extent.width()) +
                      std::abs(image.extent().height() - extent.height()),
                  2)
            << name;
        uint32_t got = pixel(image.pixels(), point.x(), point.y());
        if (!color) continue;
        for (int shift = 0; shift < 32; shift += 8)
            EXPECT_NEAR(int(got >> shift & 255), int(color >> shift & 255), 1) << name << std::hex << " " << got;
    }
    // Blocks are their average, also the cut ones at the border.
    auto blocks = sample({50, 50}, 0, false).filtered(pixelate(20)).pixels();
    EXPECT_EQ(pixel(blocks, 45, 45), pixel(blocks, 49, 49));
    EXPECT_EQ(pixel(blocks, 45, 45) >> 24, 255u);
    // Flat pictures stay what they are.
    Image flat(Image::color(QColor(90, 120, 200)).cropped({0, 0, 60, 60}).pixels());
    for (auto& filter : {sharpen(2), zoomBlur({30, 30}, 0.5), motionBlur(10, 45)}) {
        Raster raster = flat.filtered(filter).raster();
        uint32_t got = pixel(raster.buffer, 30 - raster.origin.x(), 30 - raster.origin.y());
        for (int shift = 0; shift < 32; shift += 8)
            EXPECT_NEAR(int(got >> shift & 255), int(0xff5a78c8 >> shift & 255), 3) << std::hex << got;
    }
}
