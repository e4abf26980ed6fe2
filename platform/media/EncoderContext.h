#pragma once

#include "platform/media/VideoEncoder.h"

struct AVCodecContext;

namespace vela {

// Size, rates, colours and the distance of key frames, as the library's encoders want to be told them. They may make
// key frames more rarely than asked for: that is up to whoever knows the pictures' times.
void setUpPictures(AVCodecContext& context, QSize size, const VideoEncoderSettings& settings);
// Its part that may change while running.
void setBitRate(AVCodecContext& context, const VideoEncoderSettings& settings);

} // namespace vela
