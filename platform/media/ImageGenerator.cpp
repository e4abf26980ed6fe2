#include "platform/media/ImageGenerator.h"

#include "platform/media/FilmTrack.h"
#include "platform/media/PictureConverter.h"
#include "platform/object/Try.h"
#include "platform/threads/Queue.h"

#include <atomic>

extern "C" {
#include <libavutil/frame.h>
}

namespace vela {

struct ImageGenerator::State {
    // Written by the callers, read on the queue.
    std::atomic<bool> isUpright{false};
    std::atomic<QSize> maximumSize{QSize()};
    std::atomic<int> batch{0}; // requests of earlier ones are cancelled

    // Used on the queue.
    AssetRef asset;
    std::unique_ptr<FilmTrack> film;
    std::unique_ptr<PictureConverter> converter;
    QSize size;

    Queue queue{QStringLiteral("com.nemba.velacast.ImageGenerator"), Queue::Serial, Queue::Quality::UserInitiated};

    vela::Result<PixelBufferRef> make(const MediaTime& time, MediaTime& actual);
};

vela::Result<PixelBufferRef> ImageGenerator::State::make(const MediaTime& time, MediaTime& actual) {
    const AssetTrack* track = asset->firstTrack(MediaType::Video);
    if (!track) return mediaError(QStringLiteral("%1 has no pictures").arg(asset->path()));
    if (!time.isNumeric()) return mediaError(QStringLiteral("No picture without a time"));
    if (!film) {
        TRY(film, FilmTrack::open(asset->path(), *track, nullptr));
    }
    TRY(auto picture, film->pictureAt(time));
    if (!picture) return mediaError(QStringLiteral("No picture at %1 s").arg(time.seconds()));
    actual = picture.timing.presentationTime;

    // The limit is for the picture as it is seen.
    const int orientation = isUpright ? track->orientation() : 3;
    const bool isQuarterTurn = orientation == 1 || orientation == 2;
    QSize limit = maximumSize, wanted = track->naturalSize;
    if (isQuarterTurn) limit.transpose();
    if (!limit.isEmpty() && (wanted.width() > limit.width() || wanted.height() > limit.height()))
        wanted = wanted.scaled(limit, Qt::KeepAspectRatio).expandedTo({1, 1});
    if (!converter || size != wanted) converter = std::make_unique<PictureConverter>(PixelFormat::BGRA, size = wanted);
    PixelBufferRef image = PixelBuffer::bgra(converter->convert(*picture.frame));
    if (!image) return mediaError(QStringLiteral("Cannot convert a picture of %1").arg(asset->path()));
    const int angle = orientation == 1 ? 90 : orientation == 2 ? -90 : orientation == 4 ? 180 : 0;
    if (angle == 0) return image;
    return PixelBufferRef(PixelBuffer::fromImage(PixelBuffer::image(image).transformed(QTransform().rotate(angle))));
}

ImageGenerator::ImageGenerator(AssetRef asset) : asset_(std::move(asset)), state_(std::make_shared<State>()) {
    state_->asset = asset_;
}

ImageGenerator::~ImageGenerator() {
    cancelAllImageGeneration();
}

void ImageGenerator::setAppliesPreferredTrackTransform(bool applies) {
    state_->isUpright = applies;
}

void ImageGenerator::setMaximumSize(QSize size) {
    state_->maximumSize = size;
}

void ImageGenerator::generateImages(const std::vector<MediaTime>& times, Handler handler) {
    state_->queue.async([state = state_, times, handler = std::move(handler), batch = state_->batch.load()] {
        for (const MediaTime& time : times) {
            MediaTime actual;
            if (state->batch != batch) {
                handler(time, nullptr, actual, Result::Cancelled, {});
                continue;
            }
            auto image = state->make(time, actual);
            if (image)
                handler(time, *image, actual, Result::Succeeded, {});
            else
                handler(time, nullptr, actual, Result::Failed, image.error());
        }
    });
}

void ImageGenerator::cancelAllImageGeneration() {
    ++state_->batch;
}

vela::Result<PixelBufferRef> ImageGenerator::copyImage(const MediaTime& time, MediaTime* actual) {
    MediaTime begin;
    auto image = state_->queue.syncResult([&] { return state_->make(time, begin); });
    if (actual) *actual = begin;
    return image;
}

} // namespace vela
