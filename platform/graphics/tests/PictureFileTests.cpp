#include "platform/graphics/PictureFile.h"

#include <QBuffer>
#include <QImageReader>
#include <QScopeGuard>
#include <gtest/gtest.h>

using namespace vela;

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
            const QImage read = readPicture(reader);
            EXPECT_EQ(read.size(), expected) << format;
            EXPECT_GT(read.pixelColor(100, 100).red(), 250) << format;
        }
    }
}
