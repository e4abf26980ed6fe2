#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/base/uikit/controls/values/HYVideoDimensionViewModel.h"
#include "app/base/uikit/controls/values/Transformers.h"
#include "platform/ui/Images.h"

#include <QFile>
#include <QPainter>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {
namespace {

TEST(Transformers, GoBothWays) {
    const auto pixels = HYOffsetAndScalingValueTransformer::transformerForSize({1920, 1080}, false);
    const auto shifted = HYOffsetAndScalingValueTransformer::transformerForSize({1920, 1080}, true, 0.25f);
    const struct {
        ValueTransformer transformer;
        QVariant value, forth;
        QVariant back; // of what came out; invalid where there is none
    } cases[] = {
        {*ValueTransformer::named("NMLastComponentStringTransformer"), "/films/a.mov", "a.mov", {}},
        {*ValueTransformer::named("NMLastComponentStringTransformer"), "a.mov", "a.mov", {}},
        {*ValueTransformer::named("NMStringPathToIconTransformer"), "usr", {}, {}},
        {*ValueTransformer::named("HYCenteredAttributedStringTransformer"), 5, "", {}},
        {*ValueTransformer::named("HYIsNullValueTransformer"), 0.4, true, false},
        {*ValueTransformer::named("HYIsNullValueTransformer"), "0", {}, {}},
        {*ValueTransformer::named("HYStringInParanthesisTransformer"), "abc", "(abc)", "abc"},
        {*ValueTransformer::named("HYStringInParanthesisTransformer"), "", {}, {}},
        {*ValueTransformer::named("HYUserFavoriteToToolTipValueTransformer"), {}, {}, {}},
        {*ValueTransformer::named("HYLinearToQuadraticValueTransformer"), 0.5, 0.75, 0.5},
        {pixels, 0.5, 480, 0.5f},
        {pixels, -1, -960, -1.f},
        {pixels, 0.0013, 1, {}},
        {shifted, 0.75, 270, 0.75f},
    };
    for (auto& [transformer, value, forth, back] : cases) {
        const QVariant result = transformer.transform(value);
        EXPECT_EQ(result, forth) << value.toString().toStdString();
        if (!back.isValid()) continue;
        EXPECT_EQ(transformer.reverse(result), back) << value.toString().toStdString();
    }
    const auto& parenthesis = *ValueTransformer::named("HYStringInParanthesisTransformer");
    for (const char* text : {"()", "abc", "(abc", ""}) EXPECT_FALSE(parenthesis.reverse(text).isValid()) << text;
    const auto& dot = *ValueTransformer::named("HYLiveStateToActivityDotValueTransformer");
    EXPECT_FALSE(dot.transform(2).isValid());
    EXPECT_TRUE(dot.transform(4).isValid());
    const auto& tally = *ValueTransformer::named("HYTallyStateToColorTransformer");
    EXPECT_EQ(tally.transform(40).value<QColor>(), QColor(223, 72, 80));
    EXPECT_FALSE(tally.transform(15).isValid());
}

// Where the pictures differ: the place of the number.
QRect placeOfNumber(const QString& type, const QString& purpose) {
    const QImage with = bitmapOf(numberedImage(8, type, purpose), 4);
    const QImage without = bitmapOf(numberedImage({}, type, purpose), 4);
    QRect place;
    for (int y = 0; y < with.height(); ++y)
        for (int x = 0; x < with.width(); ++x)
            if (with.pixel(x, y) != without.pixel(x, y)) place |= QRect(x, y, 1, 1);
    return place;
}

TEST(NumberedImages, PutTheNumberWhereTheArtworkLeavesRoom) {
    const QRect menu = placeOfNumber(HYImageCameraType, HYImageLayerSettingPurpose);
    EXPECT_NEAR(menu.center().x() / 4.0, 6.5, 0.6);
    EXPECT_NEAR(menu.center().y() / 4.0, 8, 1);
    const QRect list = placeOfNumber(HYImageCameraType, HYImageRepositoryPurpose);
    EXPECT_NEAR(list.center().x() / 4.0, 16.5, 0.6);
    EXPECT_TRUE(placeOfNumber(HYImageSRTType, HYImageRepositoryPurpose).isEmpty()); // left of the picture
    EXPECT_EQ(imageSize(numberedImage(3, HYImageMicType, HYImageRepositoryPurpose)), QSizeF(41, 41));
    EXPECT_TRUE(numberedImage(3, HYImageAJAType, HYImageLayerSettingPurpose).isNull());
    EXPECT_EQ(imageSize(numberedImage(3, "Gear", HYImageRepositoryPurpose)), QSizeF(41, 41)) << "a drawing's own name";
    EXPECT_FALSE(numberedImage({}, HYImageImageWriterOutputType, HYImageTemplatePurpose).isNull());
}

TEST(Images, AreTintedInTheirShapeAndSharpInEveryResolution) {
    const QIcon half =
        highResolutionImage({10, 10}, [](QPainter& painter) { painter.fillRect(0, 0, 5, 10, Qt::black); });
    for (int resolution : {1, 2, 3}) {
        const QImage picture = bitmapOf(imageTintedWithColor(half, Qt::red), resolution);
        EXPECT_EQ(picture.width(), 10 * resolution);
        EXPECT_EQ(picture.pixelColor(5 * resolution - 1, 3), QColor(Qt::red));
        EXPECT_EQ(picture.pixelColor(5 * resolution, 3).alpha(), 0);
    }
    EXPECT_EQ(imageSize(imageByFittingInSize(highResolutionImage({400, 300}, [](QPainter&) {}), {100, 100})),
              QSizeF(100, 75));
    EXPECT_TRUE(imageNamed("NoSuchImage").isNull());
    EXPECT_TRUE(imageNamed("../../Info").isNull());
    QImage clear(8, 8, QImage::Format_ARGB32);
    clear.fill(Qt::transparent);
    EXPECT_EQ(pictureOnCheckerboard(clear).pixelColor(1, 1), Qt::gray);
}

TEST(QuickLook, IsSmallAndNullForOtherFiles) {
    QTemporaryDir folder;
    const QString path = folder.filePath("a.png"), text = folder.filePath("a.txt");
    QImage large(800, 400, QImage::Format_RGB32);
    large.fill(Qt::green);
    large.save(path);
    QFile(text).open(QFile::WriteOnly);
    EXPECT_EQ(imageSize(quickLookImageWithURL(QUrl::fromLocalFile(path), {100, 100})), QSizeF(100, 50));
    EXPECT_TRUE(quickLookImageWithURL(QUrl::fromLocalFile(text), {100, 100}).isNull());
    EXPECT_TRUE(quickLookImageWithURL(QUrl::fromLocalFile(folder.filePath("none")), {100, 100}).isNull());
}

QVariantMap preset(int width, int height, const QString& name) {
    return {{"width", width}, {"height", height}, {"name", name}, {"more", 1}};
}

TEST(VideoDimensions, FindTheSizeAndTheNearestProportions) {
    const QList<MediaTime> rates{MediaTime(1, 25), MediaTime(1001, 30000)};
    const QVariantList presets{preset(640, 0, "broken"),   preset(1920, 1080, "HD"),
                               preset(1280, 720, "720"),   preset(1000, 1000, "square"),
                               preset(2000, 1000, "wide"), QVariantMap{{"name", "custom"}}};
    auto model = make<HYVideoDimensionViewModel>(presets, rates, QStringList{"25", "29.97"});
    EXPECT_EQ(model->videoDimensionFor(720, 1280)->value(HYDimensionKey::name), "720");
    EXPECT_FALSE(model->videoDimensionFor(1280, 720));
    auto nearest = [&](int width, int height) {
        auto found = model->nearestVideoDimensionFor(height, width);
        return found ? found->value(HYDimensionKey::name).toString() : QString();
    };
    EXPECT_EQ(nearest(3840, 2160), "HD"); // the first of two alike
    EXPECT_EQ(nearest(5000, 1000), "wide");
    EXPECT_EQ(nearest(100, 5000), "square");
    EXPECT_EQ(nearest(100, 0), "");
    EXPECT_EQ(model->frameRateCMTime("29.97"), MediaTime(1001, 30000));
    EXPECT_FALSE(model->frameRateCMTime("31"));
    EXPECT_EQ(model->videoDimensions()[1].size(), 3);

    auto broken = make<HYVideoDimensionViewModel>(QVariantList{preset(1, 1, "one"), "no dictionary"}, rates,
                                                  QStringList{"25", "29.97"});
    EXPECT_TRUE(broken->videoDimensions().isEmpty());
    EXPECT_EQ(broken->frameRateStrings().size(), 2);
}

} // namespace
} // namespace vela
