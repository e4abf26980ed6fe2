#include "platform/frames/FieldSeparator.h"
#include "platform/frames/PixelConversion.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace vela;

namespace {

constexpr int width = 96;

// Fine lines that stand still, and beside them a box that moves.
std::shared_ptr<PixelBuffer> scene(int height, int placeOfBox) {
    const auto picture = PixelBuffer::create({width, height});
    for (int y = 0; y < height; ++y) {
        auto* row = reinterpret_cast<uint32_t*>(picture->row(y));
        for (int x = 0; x < width; ++x) {
            const bool isWhite = x < 16 ? y % 8 == 0 : x >= placeOfBox && x < placeOfBox + 16;
            row[x] = isWhite ? 0xffffffff : 0xff000000;
        }
    }
    picture->attachments.opaque = true;
    return picture;
}

// As a camera sends it. `firstField` is 0 if it begins with the upper one, else 1.
PixelBufferRef interlaced(int height, int firstField, int firstPlace, int secondPlace, PixelFormat format) {
    const auto picture = scene(height, firstPlace), second = scene(height, secondPlace);
    for (int y = 1 - firstField; y < height; y += 2) std::memcpy(picture->row(y), second->row(y), 4 * width);
    picture->attachments.fieldCount = 2;
    return convertedPixels(picture, format);
}

int wrongPixels(const PixelBufferRef& picture, const PixelBufferRef& expected) {
    const QImage found = PixelBuffer::image(picture), wanted = PixelBuffer::image(expected);
    int wrong = 0;
    for (int y = 0; y < wanted.height(); ++y)
        for (int x = 0; x < wanted.width(); ++x)
            wrong += std::abs(qGreen(found.pixel(x, y)) - qGreen(wanted.pixel(x, y))) > 8;
    return wrong;
}

} // namespace

TEST(FieldSeparator, EachFieldGivesAWholePictureOfItsMoment) {
    const struct {
        int height, firstField;
        PixelFormat format;
    } cases[] = {{48, 0, PixelFormat::BGRA},
                 {48, 0, PixelFormat::UYVY},
                 {48, 0, PixelFormat::NV12},
                 {480, 1, PixelFormat::UYVY}};
    for (const auto& each : cases) {
        SCOPED_TRACE(int(&each - cases));
        FieldSeparator fields;
        SampleBufferRef first;
        for (const int number : {1, 2}) {
            const int place = 16 + 8 * number;
            const auto sent = interlaced(each.height, each.firstField, place, place + 4, each.format);
            first = fields.first(SampleBuffer::video(sent, {{1, 25}, {number, 25}}));
        }
        const SampleBufferRef pictures[] = {first, fields.second()};
        for (int i = 0; i < 2; ++i) {
            SCOPED_TRACE(i);
            ASSERT_TRUE(pictures[i]);
            EXPECT_EQ(pictures[i]->image->format(), each.format);
            EXPECT_EQ(pictures[i]->image->attachments.fieldCount, 1);
            EXPECT_EQ(wrongPixels(pictures[i]->image, scene(each.height, 32 + 4 * i)), 0);
            EXPECT_EQ(pictures[i]->presentationTime(), MediaTime(4 + i, 50));
            EXPECT_EQ(pictures[i]->duration(), MediaTime(1, 50));
        }
    }
}

TEST(FieldSeparator, WholePicturesPass) {
    const auto sample = SampleBuffer::video(scene(48, 24), {{1, 25}, {0, 25}});
    FieldSeparator fields;
    EXPECT_EQ(fields.first(sample), sample);
    EXPECT_FALSE(fields.second());
}
