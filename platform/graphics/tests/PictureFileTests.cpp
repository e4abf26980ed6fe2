#include "platform/data/Gzip.h"
#include "platform/graphics/PictureFile.h"

#include <QBuffer>
#include <QColorSpace>
#include <QImageReader>
#include <QImageWriter>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <cstring>
#include <gtest/gtest.h>
#include <libheif/heif.h>

using namespace vela;

// The file in which a phone would store the photo; empty when nothing here can write one.
static QByteArray heicFileOf(const QImage& photo) {
    heif_context* const file = heif_context_alloc();
    const auto free = qScopeGuard([&] { heif_context_free(file); });
    heif_encoder* encoder = nullptr;
    if (heif_context_get_encoder_for_format(file, heif_compression_HEVC, &encoder).code != heif_error_Ok) return {};
    heif_image* image = nullptr;
    heif_image_create(photo.width(), photo.height(), heif_colorspace_RGB, heif_chroma_interleaved_RGB, &image);
    heif_image_add_plane(image, heif_channel_interleaved, photo.width(), photo.height(), 8);
    const QImage pixels = photo.convertToFormat(QImage::Format_RGB888);
    int stride = 0;
    uint8_t* const rows = heif_image_get_plane(image, heif_channel_interleaved, &stride);
    for (int y = 0; y < photo.height(); ++y)
        std::memcpy(rows + ptrdiff_t(y) * stride, pixels.constScanLine(y), size_t(photo.width()) * 3);
    const QByteArray profile = photo.colorSpace().iccProfile();
    heif_image_set_raw_color_profile(image, "prof", profile.constData(), size_t(profile.size()));
    heif_encoder_set_lossy_quality(encoder, 95);
    heif_context_encode_image(file, image, encoder, nullptr, nullptr);
    heif_image_release(image);
    heif_encoder_release(encoder);

    QByteArray bytes;
    heif_writer writer{1, [](heif_context*, const void* data, size_t size, void* to) {
                           static_cast<QByteArray*>(to)->append(static_cast<const char*>(data), qsizetype(size));
                           return heif_error{heif_error_Ok, heif_suberror_Unspecified, ""};
                       }};
    heif_context_write(file, &writer, &bytes);
    return bytes;
}

TEST(PictureFile, PhonesStoreTheirPhotosInAFormOfTheirOwn) {
    QImage photo(256, 192, QImage::Format_RGB32);
    photo.fill(QColor(90, 140, 60));
    photo.setColorSpace(QColorSpace::DisplayP3);
    const QByteArray bytes = heicFileOf(photo);
    if (bytes.isEmpty()) GTEST_SKIP() << "nothing here writes such files";

    const QTemporaryDir folder;
    QFile file(folder.filePath("IMG_0001.jpg")); // as some programs name them
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size());
    file.close();
    QImageReader reader;
    openPicture(reader, file.fileName());
    EXPECT_EQ(reader.size(), photo.size());
    const QColor found = readPicture(reader).pixelColor(99, 99), expected = inUsualColors(photo).pixelColor(99, 99);
    EXPECT_NEAR(found.red(), expected.red(), 5);
    EXPECT_NEAR(found.green(), expected.green(), 5);
    EXPECT_NEAR(found.blue(), expected.blue(), 5);
    EXPECT_TRUE(QImageReader::supportedImageFormats().contains("heic"));
}

TEST(PictureFile, AStrangersDrawingShowsNoOtherFiles) {
    const QTemporaryDir folder;
    const QString picture = folder.filePath("secret.png"), style = folder.filePath("secret.css");
    QImage red(8, 8, QImage::Format_RGB32);
    red.fill(Qt::red);
    ASSERT_TRUE(red.save(picture));
    QFile css(style);
    ASSERT_TRUE(css.open(QIODevice::WriteOnly) && css.write("rect { fill: #ff0000 }") > 0);
    css.close();
    QFile file(picture);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QByteArray bytes = file.readAll();

    const auto drawing = [](const QByteArray& content, const QByteArray& before = {}) -> QByteArray {
        return before +
               "<svg xmlns='http://www.w3.org/2000/svg' xmlns:xlink='http://www.w3.org/1999/xlink' width='8' "
               "height='8'>" +
               content + "</svg>";
    };
    const auto showing = [&](const QByteArray& address) {
        return drawing("<image width='8' height='8' xlink:href='" + address + "'/>");
    };
    const QByteArray byPath = showing(picture.toUtf8()), box = "<rect width='8' height='8'/>";
    const struct {
        const char* name;
        QByteArray picture;
        bool isShown;
    } cases[] = {
        {"another file", byPath, false},
        {"a drawing of another file within it", showing("data:image/png;base64," + byPath.toBase64()), false},
        {"a style in another file",
         drawing(box, "<?xml version='1.0'?><?xml-stylesheet type=\"text/css\" href=\"" + style.toUtf8() + "\"?>"),
         false},
        {"a picture within it", showing("data:image/png;base64," + bytes.toBase64()), true},
        {"red by itself", drawing("<rect width='8' height='8' fill='red'/>"), true},
        {"another file, packed", *gzippedData(byPath), false},
        {"red by itself, packed", *gzippedData(drawing("<rect width='8' height='8' fill='red'/>")), true},
        {"no drawing", bytes, true},
    };
    for (const auto& [name, picture, isShown] : cases) {
        EXPECT_EQ(QImage::fromData(picture).pixelColor(4, 4), QColor(Qt::red)) << name << ": what is at stake";
        EXPECT_EQ(strangersPicture(picture).isNull(), !isShown) << name;
    }
}

TEST(PictureFile, AStrangersPhotoStandsUprightAndMayBeLarge) {
    const auto restore =
        qScopeGuard([limit = QImageReader::allocationLimit()] { QImageReader::setAllocationLimit(limit); });
    QImageReader::setAllocationLimit(1); // MB
    QImage photo(800, 480, QImage::Format_RGB32);
    photo.fill(Qt::red);
    QBuffer file;
    QImageWriter writer(&file, "JPEG");
    writer.setTransformation(QImageIOHandler::TransformationRotate90); // how the camera was held
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && writer.write(photo));
    EXPECT_EQ(strangersPicture(file.data()).size(), QSize(360, 600));
}

// A logo in a composition has the same colours as in a source of its own.
TEST(PictureFile, ComesInTheColorsInWhichAllIsDrawn) {
    const QByteArray curve = QByteArray::fromHex("0000000467414d410000b18f0bfc6105"); // gAMA, 1 / 2.2
    const struct {
        const char* name;
        QColorSpace profile;
        QByteArray mark;
        QColor color, expected;
    } cases[] = {{"Adobe RGB", QColorSpace::AdobeRgb, {}, {90, 140, 60}, {53, 141, 50}},
                 {"sRGB", QColorSpace::SRgb, {}, {30, 60, 90}, {30, 60, 90}},
                 {"sRGB as ImageMagick marks it", {}, curve, {30, 60, 90}, {30, 60, 90}},
                 {"unmarked", {}, {}, {30, 60, 90}, {30, 60, 90}}};
    for (const auto& [name, profile, mark, color, expected] : cases) {
        QImage picture(8, 8, QImage::Format_RGB32);
        picture.fill(color);
        picture.setColorSpace(profile);
        QBuffer file;
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && picture.save(&file, "PNG"));
        constexpr qsizetype afterHead = 33;
        const QColor found = strangersPicture(QByteArray(file.data()).insert(afterHead, mark)).pixelColor(4, 4);
        EXPECT_NEAR(found.red(), expected.red(), 2) << name;
        EXPECT_NEAR(found.green(), expected.green(), 2) << name;
        EXPECT_NEAR(found.blue(), expected.blue(), 2) << name;
    }
}

TEST(PictureFile, OneThatIsTooLargeComesSmaller) {
    const auto restore =
        qScopeGuard([limit = QImageReader::allocationLimit()] { QImageReader::setAllocationLimit(limit); });
    QImageReader::setAllocationLimit(1); // MB
    for (const char* format : {"JPEG", "PNG"}) {
        for (const auto& [size, expected] : {std::pair(QSize(800, 480), QSize(600, 360)), {{512, 512}, {512, 512}}}) {
            QImage picture(size, QImage::Format_RGB32);
            picture.fill(Qt::red);
            QBuffer file;
            file.open(QIODevice::ReadWrite);
            ASSERT_TRUE(picture.save(&file, format, 95));
            file.seek(0);
            QImageReader reader(&file);
            if (!reader.supportsOption(QImageIOHandler::ScaledSize)) continue; // newer ones read PNG files whole
            const QImage read = readPicture(reader);
            EXPECT_EQ(read.size(), expected) << format;
            EXPECT_GT(read.pixelColor(100, 100).red(), 250) << format;
        }
    }
}
