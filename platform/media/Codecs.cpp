#include "platform/media/Codecs.h"

#include "platform/frames/PixelBuffer.h"

#include <QtEndian>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace vela {

namespace {

struct Codec {
    uint32_t type;
    AVCodecID id;
    int profile;              // tells codes of one codec apart; FF_PROFILE_UNKNOWN when there is only one
    const char* videoEncoder; // one of the library, or `ours`
};

constexpr char ours[] = "";
constexpr Codec codecs[] = {
    {fourCharCode("avc1"), AV_CODEC_ID_H264, FF_PROFILE_UNKNOWN, "libx264"},
    {fourCharCode("hvc1"), AV_CODEC_ID_HEVC, FF_PROFILE_UNKNOWN, "libx265"},
    {fourCharCode("ap4h"), AV_CODEC_ID_PRORES, FF_PROFILE_PRORES_4444, ours},
    {fourCharCode("ap4x"), AV_CODEC_ID_PRORES, FF_PROFILE_PRORES_XQ, ours},
    {fourCharCode("apch"), AV_CODEC_ID_PRORES, FF_PROFILE_PRORES_HQ, ours},
    {fourCharCode("apcn"), AV_CODEC_ID_PRORES, FF_PROFILE_PRORES_STANDARD, ours},
    {fourCharCode("apcs"), AV_CODEC_ID_PRORES, FF_PROFILE_PRORES_LT, ours},
    {fourCharCode("apco"), AV_CODEC_ID_PRORES, FF_PROFILE_PRORES_PROXY, ours},
    {fourCharCode("mp4v"), AV_CODEC_ID_MPEG4, FF_PROFILE_UNKNOWN, "mpeg4"},
    {fourCharCode("jpeg"), AV_CODEC_ID_MJPEG, FF_PROFILE_UNKNOWN, nullptr},
    {fourCharCode("vp09"), AV_CODEC_ID_VP9, FF_PROFILE_UNKNOWN, nullptr},
    {fourCharCode("vp08"), AV_CODEC_ID_VP8, FF_PROFILE_UNKNOWN, nullptr},
    {fourCharCode("av01"), AV_CODEC_ID_AV1, FF_PROFILE_UNKNOWN, nullptr},
    {fourCharCode("aac "), AV_CODEC_ID_AAC, FF_PROFILE_UNKNOWN, nullptr},
    {fourCharCode("alac"), AV_CODEC_ID_ALAC, FF_PROFILE_UNKNOWN, nullptr},
    {fourCharCode(".mp3"), AV_CODEC_ID_MP3, FF_PROFILE_UNKNOWN, nullptr},
    {fourCharCode("ac-3"), AV_CODEC_ID_AC3, FF_PROFILE_UNKNOWN, nullptr},
    {fourCharCode("opus"), AV_CODEC_ID_OPUS, FF_PROFILE_UNKNOWN, nullptr},
    {fourCharCode("flac"), AV_CODEC_ID_FLAC, FF_PROFILE_UNKNOWN, nullptr},
};

} // namespace

const AVCodec* videoEncoderFor(uint32_t codecType) {
    for (const Codec& codec : codecs) {
        if (codec.type == codecType && codec.videoEncoder && codec.videoEncoder != ours)
            return avcodec_find_encoder_by_name(codec.videoEncoder);
    }
    return nullptr;
}

const std::vector<uint32_t>& installedVideoEncoders() {
    static const std::vector<uint32_t> types = [] {
        std::vector<uint32_t> found;
        for (const Codec& codec : codecs) {
            if (codec.videoEncoder == ours || videoEncoderFor(codec.type)) found.push_back(codec.type);
        }
        return found;
    }();
    return types;
}

uint32_t codecType(const AVCodecParameters& parameters) {
    const Codec* match = nullptr;
    for (const Codec& codec : codecs) {
        if (codec.id != parameters.codec_id) continue;
        if (codec.profile == parameters.profile || codec.profile == FF_PROFILE_UNKNOWN) return codec.type;
        if (codec.type == qbswap(parameters.codec_tag)) match = &codec;
    }
    if (match) return match->type;
    if (av_get_exact_bits_per_sample(parameters.codec_id) > 0 && parameters.codec_type == AVMEDIA_TYPE_AUDIO)
        return fourCharCode("lpcm");
    return qbswap(parameters.codec_tag);
}

int libavCodecId(uint32_t codecType) {
    for (const Codec& codec : codecs) {
        if (codec.type == codecType) return codec.id;
    }
    return AV_CODEC_ID_NONE;
}

} // namespace vela
