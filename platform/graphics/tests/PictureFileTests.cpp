#include "platform/data/Gzip.h"
#include "platform/graphics/PictureFile.h"

#include <QBuffer>
#include <QColorSpace>
#include <QImageReader>
#include <QImageWriter>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;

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
