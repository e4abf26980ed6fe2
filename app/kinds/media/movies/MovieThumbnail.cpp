#include "app/kinds/media/movies/MovieThumbnail.h"

#include "app/kinds/media/movies/MovieRound.h"
#include "platform/data/FileLooks.h"

namespace vela {

namespace {

constexpr int longestSide = 256;

QImage fitted(const QImage& picture) {
    if (picture.isNull()) return {};
    return picture.scaled(longestSide, longestSide, Qt::KeepAspectRatio, Qt::SmoothTransformation).copy();
}

QImage thumbnailOf(const QString& path) {
    const AssetRef asset = Asset::open(path).valueOr(nullptr);
    if (!asset) return {};
    if (!asset->firstTrack(MediaType::Video)) return fitted(asset->artwork());

    // Many films begin with black.
    const double start = asset->duration().isNumeric() ? std::min(asset->duration().seconds() / 4, 1.0) : 0;
    const auto round = MovieRound::open(path, {MediaTime::fromSeconds(start), MediaTime::positiveInfinity()}, false);
    const auto picture = round ? (*round)->readPicture(0) : std::nullopt;
    return picture && picture->sample->image ? fitted(PixelBuffer::image(picture->sample->image)) : QImage();
}

} // namespace

void fetchMovieThumbnail(const QString& path, const std::function<void(const QImage&)>& show) {
    const auto picture = lookAtFile(
        path, playingPatience, [path] { return thumbnailOf(path); }, show);
    if (picture) Queue::main().async([show, picture = *picture] { show(picture); });
}

} // namespace vela
