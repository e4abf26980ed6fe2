#pragma once

#include <QImage>

namespace vela {

// A small picture from near the beginning of a film, or the cover of a sound file; null without one. Reads the file.
QImage movieThumbnail(const QString& path);

} // namespace vela
