#pragma once

#include "platform/composition/Composition.h"
#include "platform/frames/PixelBuffer.h"

namespace vela {

// The files of the pictures that a composition brings along. None for null.
QList<QByteArray> storedPictures(const CompositionRef& composition);

// Decodes the file of a picture, which may take far longer than a frame. While somebody holds the picture, or decodes
// it, whoever asks for the same bytes gets that one. Null for what can't be read, which is not tried again.
PixelBufferRef decodedPicture(const QByteArray& file);

} // namespace vela
