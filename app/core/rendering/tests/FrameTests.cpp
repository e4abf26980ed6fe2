#include "app/core/rendering/HYRenderedVideoFrame.h"
#include "app/core/rendering/HYSharedTextureHelper.h"
#include "app/core/rendering/NMFrameConverter.h"
#include "app/core/rendering/NMVideoFrame.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;

namespace {

PixelBufferRef filled(QSize size, const QColor& color) {
    return Image::color(color).cropped(QRect({}, size)).pixels();
}
QRgb firstPixel(const PixelBufferRef& buffer) {
    return PixelBuffer::image(buffer).pixel(0, 0);
}

} // namespace

TEST(NMVideoFrame, KnowsItsSize) {
    struct {
        QSize aspect, size;
    } cases[] = {{{16, 15}, {768, 576}}, {{1, 1}, {720, 576}}, {{16, 0}, {720, 576}}, {{0, 15}, {720, 576}}};
    for (auto& [aspect, size] : cases) {
        auto buffer = PixelBuffer::create({720, 576});
        buffer->attachments.pixelAspect = aspect;
        NMCoreVideoFrame frame(buffer);
        EXPECT_EQ(frame.videoSize(), size);
        EXPECT_EQ(frame.videoFrame().size(), QSizeF(size)); // so that compositions show it undistorted
        EXPECT_FALSE(frame.presentationTimestamp().isValid());
        EXPECT_EQ(frame.videoFrame(),
                  NMCoreVideoFrame(buffer).videoFrame()); // the same object, so a reader may skip it
        EXPECT_FALSE(frame.videoFrame() == NMCoreVideoFrame(PixelBuffer::create({720, 576})).videoFrame());
    }
    NMNSImageFrame none{QImage()};
    EXPECT_EQ(none.videoSize(), QSize(0, 0));
    EXPECT_FALSE(none.imageBuffer());
}

// Pictures with other than 32 bits are converted, not read beyond their end.
TEST(NMVideoFrame, TakesImagesOfAnyFormat) {
    for (auto format :
         {QImage::Format_Grayscale8, QImage::Format_RGB888, QImage::Format_RGBA64, QImage::Format_ARGB32}) {
        QImage image(33, 5, format);
        image.fill(Qt::white);
        NMNSImageFrame frame(image);
        EXPECT_EQ(frame.videoSize(), QSize(33, 5));
        EXPECT_EQ(firstPixel(frame.imageBuffer()), 0xffffffff) << format;
        EXPECT_EQ(frame.imageBuffer(), frame.imageBuffer()); // made once
    }
}

TEST(NMFrameConverter, FitsWithoutEnlarging) {
    struct {
        QSizeF image, container;
        bool scalingUp;
        QSizeF fitted;
    } cases[] = {
        {{400, 300}, {800, 100}, true, {400 / 3., 100}}, {{400, 300}, {800, 100}, false, {400 / 3., 100}},
        {{400, 300}, {100, 800}, false, {100, 75}},      {{400, 300}, {800, 800}, true, {800, 600}},
        {{400, 300}, {800, 800}, false, {400, 300}},     {{0, 300}, {800, 800}, true, {0, 0}},
    };
    for (auto& [image, container, scalingUp, fitted] : cases) {
        QSizeF got = NMFrameConverter::aspectFitImageWithSize(image, container, scalingUp);
        EXPECT_NEAR(got.width(), fitted.width(), 1e-9);
        EXPECT_NEAR(got.height(), fitted.height(), 1e-9);
    }
    NMCoreVideoFrame frame(filled({1920, 1080}, Qt::red));
    EXPECT_EQ(NMFrameConverter::createImageFromFrame(frame, {}).size(), QSize(1920, 1080));
    EXPECT_EQ(NMFrameConverter::createImageFromFrame(frame, {640, 640}).size(), QSize(640, 360));
    EXPECT_EQ(NMFrameConverter::createImageFromFrame(frame, {3840, 2160}).size(), QSize(1920, 1080));
}

TEST(NMFrameConverter, WritesPicturesOrNothing) {
    NMCoreVideoFrame frame(filled({64, 32}, QColor(255, 0, 0, 128)));
    QImage jpeg = QImage::fromData(NMFrameConverter::convertFrameToJPEG(frame, {}, 0.9), "JPEG");
    ASSERT_EQ(jpeg.size(), QSize(64, 32));
    EXPECT_NEAR(qRed(jpeg.pixel(5, 5)), 128, 4); // over black
    QImage png = QImage::fromData(NMFrameConverter::convertFrameToPNG(frame, {}), "PNG");
    EXPECT_EQ(png.pixel(5, 5), qRgba(255, 0, 0, 128));
    NMCoreVideoFrame empty(nullptr);
    EXPECT_TRUE(NMFrameConverter::convertFrameToPNG(empty, {}).isNull());
    EXPECT_TRUE(NMFrameConverter::convertFrameToJPEG(empty, {}, 1).isNull());
    EXPECT_TRUE(NMFrameConverter::convertFrameToPNG(NMCoreImageFrame(Image::color(Qt::red)), {}).isNull());
}

TEST(HYRenderedVideoFrame, SharesItsPictureWithClones) {
    HYRenderedVideoFrame frame(filled({16, 8}, Qt::blue), 200, 100, {5, 25}, {1, 25});
    auto clone = frame.cloneWithNewPresentationTimeStamp({9, 25}, {2, 25});
    EXPECT_EQ(clone->pixelBuffer, frame.pixelBuffer);
    EXPECT_EQ(clone->hostTime, 200u);
    EXPECT_EQ(clone->previousHostTime, 100u);
    EXPECT_EQ(clone->presentationTimeStamp, MediaTime(9, 25));
    EXPECT_EQ(frame.presentationTimeStamp, MediaTime(5, 25));
    EXPECT_EQ(QImage::fromData(clone->pngData()).size(), QSize(16, 8));
    auto clear = HYRenderedVideoFrame::clearVideoFrameWithHostTime(1, 0, {0, 1}, {1, 25});
    EXPECT_EQ(firstPixel(clear->pixelBuffer), 0u);
}

TEST(HYSharedTextureHelper, GivesEachPictureItsOwnBuffer) {
    HYSharedTextureHelper helper;
    EXPECT_FALSE(helper.finishPicture()); // no size yet
    for (bool isGlobal : {false, true}) {
        helper.setup({40, 20}, isGlobal);
        helper.beginPicture().fill(QRectF(0, 0, 40, 10), Qt::red);
        Image soFar = helper.pictureSoFar();
        helper.canvas().fill(QRectF(0, 0, 40, 10), Qt::green);
        auto first = helper.finishPicture();
        helper.beginPicture().drawImage(soFar);
        auto second = helper.finishPicture(), third = helper.finishPicture();
        EXPECT_EQ(first->descriptor() >= 0, isGlobal);
        EXPECT_NE(first, second);
        EXPECT_EQ(firstPixel(first), qRgb(0, 255, 0)); // the top row comes first
        EXPECT_EQ(firstPixel(second), qRgb(255, 0, 0));
        EXPECT_EQ(firstPixel(third), 0u);
        EXPECT_EQ(helper.finishPicture(), third); // nothing was drawn again
    }
    helper.setup({0, 0});
    EXPECT_FALSE(helper.finishPicture());
}

TEST(HYSharedTextureHelper, PassesOnAPictureThatIsAllThereIsUnlessItsRowsLieOtherwise) {
    const auto red = [](QSize size) {
        Canvas canvas(size);
        canvas.clear(Qt::red);
        return canvas.finish();
    };
    HYSharedTextureHelper helper;
    helper.setup({32, 20}, true);
    const auto drawn = [&](const PixelBufferRef& picture, double opacity = 1) {
        helper.beginPicture().drawImage(Image(picture), {.opacity = opacity});
        return helper.finishPicture();
    };
    const auto whole = red({32, 20}), wide = red({64, 20});
    EXPECT_EQ(drawn(whole), whole);
    EXPECT_GE(drawn(whole, 0.5)->descriptor(), 0);

    auto* const first = const_cast<uint8_t*>(wide->bytes());
    for (const auto& [offset, bytesPerRow] : {std::pair(128, 256), std::pair(4, 128)}) {
        const auto copy =
            drawn(PixelBuffer::wrap({32, 20}, PixelFormat::BGRA, {{first + offset, 32, 20, bytesPerRow}}, {}));
        EXPECT_GE(copy->descriptor(), 0) << offset;
        EXPECT_EQ(firstPixel(copy), qRgb(255, 0, 0));
        EXPECT_TRUE(copy->attachments.others.isEmpty());
    }
}
