#pragma once

#include <QByteArray>

struct AVCodecParameters;

namespace vela {

// H.264 and HEVC come from encoders as a stream, parted by start codes. Containers and network protocols want a record
// of the configuration, and each part behind its length in four bytes.

// The configuration of any codec as containers have it; empty when it has none.
QByteArray containerConfiguration(const AVCodecParameters& parameters);
QByteArray withLengths(const uint8_t* bytes, size_t size);

} // namespace vela
