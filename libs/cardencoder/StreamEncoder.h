#pragma once

#include "platform/media/VideoEncoder.h"

namespace vela {

// An encoder for a live stream of H.264. A graphics card does the work if one has been checked; when it fails, the
// processor encodes that picture as a key frame, and serves the rest of the stream.
Result<std::unique_ptr<VideoEncoder>> createStreamEncoder(QSize size, const VideoEncoderSettings& settings);

} // namespace vela
