#include "platform/testing/Pictures.h"

#include <QApplication>
#include <QDir>
#include <QImage>
#include <QWidget>
#include <gtest/gtest.h>

namespace vela::testing {

void checkPictures(QWidget& view, const QString& name) {
    QApplication::processEvents();
    view.ensurePolished();
    if (!view.isVisible()) view.adjustSize();
    for (int resolution : {1, 2}) {
        QImage picture(view.size() * resolution, QImage::Format_RGB32);
        picture.setDevicePixelRatio(resolution);
        picture.fill(Qt::magenta); // shows what nobody draws
        view.render(&picture);
        int light = 0, undrawn = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x) {
                light += qGray(picture.pixel(x, y)) > 150;
                undrawn += picture.pixelColor(x, y) == QColor(Qt::magenta);
            }
        EXPECT_TRUE(undrawn == 0 || view.testAttribute(Qt::WA_TranslucentBackground)) << name.toStdString();
        EXPECT_LT(light, 0.2 * picture.width() * picture.height()) << name.toStdString();
        const QString folder = qEnvironmentVariable("VELA_GALLERY");
        if (folder.isEmpty()) continue;
        QDir().mkpath(folder);
        EXPECT_TRUE(picture.save(QStringLiteral("%1/%2@%3x.png").arg(folder, name).arg(resolution)));
    }
}

} // namespace vela::testing
