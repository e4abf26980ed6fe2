#include "app/kinds/media/movies/views/HYThumbnailStripGenerator.h"

#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <QLabel>
#include <QPointer>
#include <cmath>

namespace vela {

QImage thumbnailOf(const PixelBufferRef& image, ImageGenerator::Result result, const Error& error) {
    if (result == ImageGenerator::Result::Failed && error)
        logMessage(QStringLiteral("Thumbnail Generator failed: ") + error.localizedDescription());
    return image ? PixelBuffer::image(image) : QImage();
}

HYThumbnailStripGenerator::HYThumbnailStripGenerator(const AssetRef& asset) : imageGenerator_(asset) {
    imageGenerator_.setAppliesPreferredTrackTransform(true);
    imageGenerator_.setMaximumSize({256, 256});
}

void HYThumbnailStripGenerator::fillWithThumbnailStrip(QWidget& view) {
    const Asset& asset = *imageGenerator_.asset();
    const AssetTrack* video = asset.firstTrack(MediaType::Video);
    if (!video) return;
    qDeleteAll(view.findChildren<QWidget*>(Qt::FindDirectChildrenOnly));
    imageGenerator_.cancelAllImageGeneration();
    const QSize size = video->uprightSize();
    const double width = double(view.height()) * size.width() / size.height();
    if (!std::isfinite(width) || width < 1 || !asset.duration().isNumeric()) return;

    const int count = int(std::ceil(view.width() / width));
    for (int index = 0; index < count; ++index) {
        auto* still = new QLabel(&view);
        still->setScaledContents(true);
        still->setGeometry(index * view.width() / count, 0, int(std::ceil(width)), view.height());
        still->show();
        imageGenerator_.generateImages({MediaTime::fromSeconds(asset.duration().seconds() * index / count)},
                                       [still = QPointer(still)](const MediaTime&, const PixelBufferRef& image,
                                                                 const MediaTime&, ImageGenerator::Result result,
                                                                 const Error& error) {
                                           Queue::main().async([still, picture = thumbnailOf(image, result, error)] {
                                               if (still) still->setPixmap(QPixmap::fromImage(picture));
                                           });
                                       });
    }
}

} // namespace vela
