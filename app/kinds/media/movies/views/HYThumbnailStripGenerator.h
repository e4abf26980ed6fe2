#pragma once

#include "platform/media/ImageGenerator.h"

class QWidget;

namespace vela {

// Fills a view with a row of stills, taken at even distances from a film. Main thread.
class HYThumbnailStripGenerator {
public:
    explicit HYThumbnailStripGenerator(const AssetRef& asset);
    // Returns at once; the stills come one by one, in place of what the view had.
    void fillWithThumbnailStrip(QWidget& view);

private:
    ImageGenerator imageGenerator_;
};

// What a generator answered, to be shown; null, and logged if it failed, without a picture.
QImage thumbnailOf(const PixelBufferRef& image, ImageGenerator::Result result, const Error& error);

} // namespace vela
