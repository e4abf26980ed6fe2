#pragma once

#include <QImage>
#include <functional>

namespace vela {

// Hands on a small picture from near the beginning of a film, or the cover of a sound file, on the main queue; null
// without one. Reads the file, and waits for some seconds when it does not answer: its picture then comes later.
void fetchMovieThumbnail(const QString& path, const std::function<void(const QImage&)>& show);

} // namespace vela
