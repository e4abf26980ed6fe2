#pragma once

#include <QColor>
#include <QIcon>
#include <QRectF>
#include <QUrl>

namespace vela {

// Shows the picture in that size, without a copy. From any thread.
QIcon imageOfPicture(const QImage& picture, const QSizeF& points);
// As large as it can be within the size, in its proportions and whole points.
QIcon imageByFittingInSize(const QIcon& image, const QSizeF& size);
QIcon subimageWithRect(const QIcon& image, const QRectF& rect); // y points down; nobody calls it yet
// Shows where the picture is transparent. From any thread.
QImage pictureOnCheckerboard(const QImage& picture);
// A filled circle of 14 points with the count, at most 9.
QIcon createBadgeCounterImage(unsigned count, const QColor& backgroundColor);

// The small lamps of lists and menus.
QIcon redDot();
QIcon yellowDot();
QIcon greenDot();
QIcon grayDot();

// A small picture of what the file shows: of image files, and of others when the desktop keeps one. Null without one.
// Reads the file, so keep it off the main thread.
QIcon quickLookImageWithURL(const QUrl& url, const QSizeF& size);

} // namespace vela
