#include "platform/media/HdrToning.h"

#include "platform/threads/ParallelFor.h"

#include <algorithm>
#include <bit>
#include <cmath>

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace vela {

namespace {

constexpr float paperWhite = 203, brightest = 1000; // nits
constexpr float screenGamma = 2.4f;

// BT.2100. The system's gamma is applied to each colour by itself, as FFmpeg's scaler does.
float lightOfHlg(float value) {
    constexpr float a = 0.17883277f, b = 0.28466892f, c = 0.55991073f, systemGamma = 1.2f;
    const float scene = value <= 0.5f ? value * value / 3 : (std::exp((value - c) / a) + b) / 12;
    return std::pow(scene, systemGamma) * brightest / paperWhite;
}

float lightOfPq(float value) {
    constexpr float m1 = 0.15930176f, m2 = 78.84375f, c1 = 0.8359375f, c2 = 18.8515625f, c3 = 18.6875f;
    const float power = std::pow(value, 1 / m2);
    return std::pow(std::max(power - c1, 0.0f) / (c2 - c3 * power), 1 / m1) * 10000 / paperWhite;
}

// The screen's value for so much light, from 0 to 1. Above the knee a curve of the same slope bends towards white.
float toned(float light) {
    constexpr float knee = 0.9f;
    const float value = std::pow(light, 1 / screenGamma), above = value - knee;
    if (above <= 0) return value;
    static const float most = std::pow(brightest / paperWhite, 1 / screenGamma) - knee;
    static const float reach = (1 - knee) * most / (most - (1 - knee));
    return std::min(1.0f, knee + reach * above / (above + reach));
}

// The screen's bytes by the first bits of a light, so that dark ones are told apart as finely as bright ones.
class Bytes {
public:
    Bytes() {
        for (uint32_t i = 0; i < bytes_.size(); ++i) {
            const float light = std::bit_cast<float>((first + i) << dropped | 1u << (dropped - 1));
            bytes_[i] = uint8_t(std::lround(255 * toned(light)));
        }
        bytes_[0] = 0;
    }
    uint8_t operator()(float light) const {
        return bytes_[(std::bit_cast<uint32_t>(std::clamp(light, least, most)) >> dropped) - first];
    }

private:
    static constexpr float least = 0x1p-22f, most = 7.999f;
    static constexpr int dropped = 15;
    static constexpr uint32_t first = std::bit_cast<uint32_t>(least) >> dropped;
    std::array<uint8_t, (std::bit_cast<uint32_t>(most) >> dropped) - first + 1> bytes_;
};

const Bytes& screenBytes() {
    static const Bytes bytes;
    return bytes;
}

} // namespace

bool HdrToning::isFor(const AVFrame& frame) {
    return frame.color_trc == AVCOL_TRC_ARIB_STD_B67 || frame.color_trc == AVCOL_TRC_SMPTE2084;
}

void HdrToning::prepare(const Kind& kind) {
    if (kind_ == kind) return;
    kind_ = kind;
    const auto lightOf = kind.transfer == AVCOL_TRC_SMPTE2084 ? lightOfPq : lightOfHlg;
    for (size_t i = 0; i < light_.size(); ++i) light_[i] = lightOf(float(i) / float(light_.size() - 1));
    constexpr float wide[3][3] = {
        {1.660491f, -0.587641f, -0.072850f}, {-0.124550f, 1.132900f, -0.008349f}, {-0.018151f, -0.100579f, 1.118730f}};
    constexpr float same[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    std::copy_n(kind.primaries == AVCOL_PRI_BT709 ? &same[0][0] : &wide[0][0], 9, &gamut_[0][0]);
}

HdrToning::Matrix HdrToning::matrixOf(const AVFrame& frame) {
    const bool is709 = frame.colorspace == AVCOL_SPC_BT709, isFull = frame.color_range == AVCOL_RANGE_JPEG;
    const float red = is709 ? 0.2126f : 0.2627f, blue = is709 ? 0.0722f : 0.0593f, green = 1 - red - blue;
    const float lumaSteps = isFull ? 1023 : 876, colorSteps = isFull ? 1023 : 896, places = 4095;
    const float redOfV = 2 * (1 - red) * places / colorSteps, blueOfU = 2 * (1 - blue) * places / colorSteps;
    return {.luma = places / lumaSteps,
            .redOfV = redOfV,
            .greenOfU = -blueOfU * blue / green,
            .greenOfV = -redOfV * red / green,
            .blueOfU = blueOfU,
            .black = isFull ? 0.0f : 64.0f};
}

void HdrToning::convertRows(const AVFrame& planar, const Matrix& matrix, PixelBuffer& into, int begin, int end) const {
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(AVPixelFormat(planar.format));
    const Bytes& bytes = screenBytes();
    const float* const light = light_.data();
    const auto place = [](float value) { return int(std::clamp(value, 0.0f, 4095.0f)); };
    for (int y = begin; y < end; ++y) {
        const auto row = [&](int plane, int at) {
            return reinterpret_cast<const uint16_t*>(planar.data[plane] + ptrdiff_t(at) * planar.linesize[plane]);
        };
        const uint16_t *const luma = row(0, y), *const us = row(1, y >> format.log2_chroma_h),
                              *const vs = row(2, y >> format.log2_chroma_h);
        uint8_t* to = into.row(y);
        for (int x = 0; x < planar.width; ++x, to += 4) {
            const float value = (float(luma[x]) - matrix.black) * matrix.luma + 0.5f;
            const float u = float(us[x >> format.log2_chroma_w]) - 512, v = float(vs[x >> format.log2_chroma_w]) - 512;
            const float red = light[place(value + matrix.redOfV * v)],
                        green = light[place(value + matrix.greenOfU * u + matrix.greenOfV * v)],
                        blue = light[place(value + matrix.blueOfU * u)];
            for (int i = 0; i < 3; ++i)
                to[2 - i] = bytes(gamut_[i][0] * red + gamut_[i][1] * green + gamut_[i][2] * blue);
            to[3] = 255;
        }
    }
}

bool HdrToning::convert(const AVFrame& frame, PixelBuffer& into) {
    const AVPixFmtDescriptor* const format = av_pix_fmt_desc_get(AVPixelFormat(frame.format));
    if (!format) return false;
    const bool isReady = (frame.format == AV_PIX_FMT_YUV420P10 || frame.format == AV_PIX_FMT_YUV422P10 ||
                          frame.format == AV_PIX_FMT_YUV444P10) &&
                         into.size() == QSize(frame.width, frame.height);
    const AVFrame* planar = &frame;
    if (!isReady) {
        if (!scaled_ || scaled_->width != into.width() || scaled_->height != into.height()) {
            scaled_.reset(av_frame_alloc());
            if (!scaled_) return false;
            scaled_->width = into.width(), scaled_->height = into.height(), scaled_->format = AV_PIX_FMT_YUV444P10;
            if (av_frame_get_buffer(scaled_.get(), 0) < 0) return scaled_.reset(), false;
        }
        const bool isFull = frame.color_range == AVCOL_RANGE_JPEG;
        const Scaler::Side from{{frame.width, frame.height}, frame.format, SWS_CS_BT2020, isFull},
            to{into.size(), scaled_->format, SWS_CS_BT2020, isFull};
        if (!scaler_.scale(frame, from, scaled_->data, scaled_->linesize, to)) return false;
        planar = scaled_.get();
    }
    prepare({frame.color_trc, frame.color_primaries});
    const Matrix matrix = matrixOf(frame);
    const int height = into.height(), bands = std::clamp(height / 64, 1, 16);
    parallelFor(bands, [&](int band) {
        convertRows(*planar, matrix, into, height * band / bands, height * (band + 1) / bands);
    });
    return true;
}

} // namespace vela
