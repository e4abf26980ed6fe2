#include "platform/frames/PixelBuffer.h"
#include "platform/media/VideoDecoder.h"
#include "platform/media/VideoEncoder.h"

#include <cmath>
#include <gtest/gtest.h>

using namespace vela;

namespace {

constexpr uint32_t withAlpha[] = {fourCharCode("ap4h"), fourCharCode("ap4x")};
constexpr uint32_t withoutAlpha[] = {fourCharCode("apco"), fourCharCode("apcs"), fourCharCode("apcn"),
                                     fourCharCode("apch")};

// Colours that run into each other; with alpha, a part fades out.
PixelBufferRef smoothPicture(QSize size, bool hasAlpha) {
    auto picture = PixelBuffer::create(size);
    for (int y = 0; y < size.height(); ++y) {
        auto* row = reinterpret_cast<QRgb*>(picture->row(y));
        for (int x = 0; x < size.width(); ++x) {
            const int alpha = hasAlpha ? std::min(255, x * 400 / size.width()) : 255;
            row[x] = qPremultiply(qRgba(x * 255 / size.width(), y * 255 / size.height(),
                                        128 + int(100 * std::sin((x + y) * 0.05)), alpha));
        }
    }
    picture->attachments.opaque = !hasAlpha;
    return picture;
}

// As from a camera in poor light.
PixelBufferRef grainyPicture(QSize size, uint32_t seed) {
    auto picture = PixelBuffer::create(size);
    for (int y = 0; y < size.height(); ++y) {
        for (int x = 0; x < size.width() * 4; ++x)
            picture->row(y)[x] = uint8_t(100 + (x + y) / 100 + int((seed = seed * 1664525 + 1013904223) >> 27));
    }
    picture->attachments.opaque = true;
    return picture;
}

// What the codec makes of one picture.
PixelBufferRef codedAndDecoded(uint32_t codec, const PixelBufferRef& picture) {
    auto encoder = VideoEncoder::create(codec, picture->size(), {});
    EXPECT_TRUE(encoder);
    auto samples = (*encoder)->encode(SampleBuffer::video(picture, {{1, 30}, {0, 30}}));
    auto rest = (*encoder)->finish();
    EXPECT_TRUE(samples && rest);
    samples->insert(samples->end(), rest->begin(), rest->end());
    auto decoder = VideoDecoder::create(*(*encoder)->format());
    EXPECT_TRUE(decoder && samples->size() == 1);
    auto pictures = (*decoder)->decode(samples->front());
    EXPECT_TRUE(pictures);
    if (pictures->empty()) *pictures = (*decoder)->finish();
    return pictures->empty() ? nullptr : PixelBuffer::bgra(pictures->front()->image);
}

int largestDifference(const PixelBuffer& a, const PixelBuffer& b) {
    int largest = 0;
    for (int y = 0; y < a.height(); ++y) {
        for (int x = 0; x < a.width() * 4; ++x) largest = std::max(largest, std::abs(a.row(y)[x] - b.row(y)[x]));
    }
    return largest;
}

} // namespace

TEST(ProRes, KeepsColorsAndAlphaAtAllSizes) {
    for (const QSize size : {QSize(16, 16), {50, 34}, {722, 578}, {1270, 718}}) {
        auto expectAlike = [&](uint32_t codec, bool hasAlpha, int tolerance) {
            SCOPED_TRACE(testing::Message() << size.width() << " × " << size.height() << " codec " << codec);
            const auto picture = smoothPicture(size, hasAlpha);
            const auto decoded = codedAndDecoded(codec, picture);
            ASSERT_TRUE(decoded && decoded->size() == size);
            EXPECT_LE(largestDifference(*decoded, *picture), tolerance);
        };
        for (uint32_t codec : withoutAlpha) expectAlike(codec, false, 16);
        for (uint32_t codec : withAlpha) expectAlike(codec, true, 4);
    }
}

// The time that a recording still has on the disk is reckoned with the usual rate.
TEST(ProRes, GrainyPicturesHaveTheUsualSize) {
    auto encoder = VideoEncoder::create(fourCharCode("apcn"), {1280, 720}, {});
    ASSERT_TRUE(encoder);
    std::vector<SampleBufferRef> all;
    auto take = [&](const Result<std::vector<SampleBufferRef>>& samples) {
        ASSERT_TRUE(samples);
        all.insert(all.end(), samples->begin(), samples->end());
    };
    for (int i = 0; i < 40; ++i)
        take((*encoder)->encode(SampleBuffer::video(grainyPicture({1280, 720}, uint32_t(i)), {{1, 30}, {i, 30}})));
    take((*encoder)->finish());
    ASSERT_EQ(all.size(), 40u);
    for (int i = 0; i < 40; ++i) EXPECT_EQ(all[size_t(i)]->presentationTime(), MediaTime(i, 30));
    EXPECT_NEAR(double(all.back()->data.size()), 320'000, 60'000); // 77 Mbit/s
}
