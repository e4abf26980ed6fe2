#include "app/kinds/media/movies/MovieThumbnail.h"

#include "app/kinds/media/movies/MovieRound.h"

namespace vela {

namespace {

constexpr int longestSide = 256;

QImage fitted(const QImage& picture) {
    if (picture.isNull()) return {};
    return picture.scaled(longestSide, longestSide, Qt::KeepAspectRatio, Qt::SmoothTransformation).copy();
}

} // namespace

QImage movieThumbnail(const QString& path) {
    const AssetRef asset = Asset::open(path).valueOr(nullptr);
    if (!asset) return {};
    if (!asset->firstTrack(MediaType::Video)) return fitted(asset->artwork());

    // Many films begin with black.
    const double start = asset->duration().isNumeric() ? std::min(asset->duration().seconds() / 4, 1.0) : 0;
    const auto round = MovieRound::open(path, {MediaTime::fromSeconds(start), MediaTime::positiveInfinity()}, false);
    const auto picture = round ? (*round)->readPicture(0) : std::nullopt;
    return picture && picture->sample->image ? fitted(PixelBuffer::image(picture->sample->image)) : QImage();
}

} // namespace vela
