#pragma once

#include <cstdint>
#include <vector>

struct AVCodec;
struct AVCodecParameters;

namespace vela {

// The codec types for which an encoder is installed ('avc1', 'hvc1', 'apcn', …). Probed once.
const std::vector<uint32_t>& installedVideoEncoders();

// The stored four-character code of a stream's codec, and the number of the codec that a code names (0 when unknown).
uint32_t codecType(const AVCodecParameters& parameters);
int libavCodecId(uint32_t codecType);
// The library's encoder that serves the code; null when there is none.
const AVCodec* videoEncoderFor(uint32_t codecType);

} // namespace vela
