#include "platform/media/EncoderContext.h"

#include <cmath>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace vela {

namespace {

// A scale in which the frames of all usual rates, and the times of all usual scales, are whole numbers. One codec has
// no room for so large a number.
int timescaleFor(AVCodecID codec) {
    return codec == AV_CODEC_ID_MPEG4 ? 60000 : 120000;
}

AVRational rateOf(double framesPerSecond) {
    const double rate = framesPerSecond > 0 ? framesPerSecond : 30;
    const int broken = int(std::lround(rate * 1.001));
    if (std::abs(broken / 1.001 - rate) < 0.005 && std::abs(std::round(rate) - rate) > 0.005)
        return {broken * 1000, 1001};
    return av_d2q(rate, 60000);
}

} // namespace

void setUpPictures(AVCodecContext& context, QSize size, const VideoEncoderSettings& settings) {
    context.width = size.width(), context.height = size.height();
    context.time_base = {1, timescaleFor(context.codec_id)};
    context.framerate = rateOf(settings.expectedFrameRate);
    context.colorspace = size.height() <= 576 ? AVCOL_SPC_SMPTE170M : AVCOL_SPC_BT709;
    context.color_primaries = AVCOL_PRI_BT709; // also of small ones, for all is drawn in sRGB
    context.color_trc = AVCOL_TRC_BT709;
    context.color_range = AVCOL_RANGE_MPEG;
    const double interval = std::max(0.0, settings.maxKeyFrameIntervalDuration);
    const bool onlyKeyFrames = !settings.allowTemporalCompression;
    context.gop_size = onlyKeyFrames ? 1 : std::max(1, int(std::ceil(interval * av_q2d(context.framerate))) + 1);
    context.max_b_frames = settings.allowFrameReordering && !onlyKeyFrames ? 2 : 0;
    setBitRate(context, settings);
}

void setBitRate(AVCodecContext& context, const VideoEncoderSettings& settings) {
    const int64_t constant = settings.constantBitRate;
    context.bit_rate = constant > 0 ? constant : settings.averageBitRate;
    if (context.bit_rate <= 0) return;
    // Without a limit on peaks the encoder could not change its rate while running. Room above the rate it would use
    // for hours, after calm pictures as after the rate was lowered, and a line has none.
    const bool isSteady = constant > 0 || settings.lowDelay;
    context.rc_max_rate = isSteady ? context.bit_rate : context.bit_rate * 6 / 5;
    context.rc_buffer_size = int(std::min<int64_t>(isSteady ? context.bit_rate : context.bit_rate * 2, INT32_MAX));
}

} // namespace vela
