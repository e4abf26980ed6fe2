#include "platform/capture/v4l2/V4L2Unpacker.h"

#include "platform/capture/v4l2/V4L2Formats.h"
#include "platform/frames/PixelConversion.h"
#include "platform/frames/Vectorized.h"
#include "platform/media/VideoDecoder.h"

#include <cstring>

namespace vela {

namespace {

VELA_VECTORIZED void swapPairs(const uint8_t* from, uint8_t* __restrict to, size_t bytes) {
    for (size_t i = 0; i < bytes / 2; ++i) to[2 * i] = from[2 * i + 1], to[2 * i + 1] = from[2 * i];
}

// Brings U Y V Y from the full range to that of video, 16 to 235 and 240, as no packed format has the other.
VELA_VECTORIZED void narrow(uint8_t* row, size_t bytes) {
    for (size_t i = 0; i < bytes / 2; ++i) {
        row[2 * i] = uint8_t(((row[2 * i] - 128) * 225 + 128 * 256 + 128) >> 8);
        row[2 * i + 1] = uint8_t((row[2 * i + 1] * 220 + 16 * 256 + 128) >> 8);
    }
}

// Empty when the driver does not know.
QString matrixOf(const v4l2_pix_format& format) {
    if (!format.ycbcr_enc && !format.colorspace) return {};
    const uint32_t encoding =
        format.ycbcr_enc ? format.ycbcr_enc : uint32_t(V4L2_MAP_YCBCR_ENC_DEFAULT(format.colorspace));
    const bool is601 = encoding == V4L2_YCBCR_ENC_601 || encoding == V4L2_YCBCR_ENC_XV601;
    return is601 ? QStringLiteral("601") : QStringLiteral("709");
}

// Each picture tells its own size.
const auto jpegFormat = std::make_shared<const FormatDescription>(MediaType::Video, fourCharCode("jpeg"), QSize(0, 0));

} // namespace

V4L2Unpacker::V4L2Unpacker(const v4l2_pix_format& format)
    : format_(format), subtype_(subtypeOfDriverFormat(format.pixelformat)) {
    if (subtype_ != CameraFormat::MotionJPEG) return;
    if (auto decoder = VideoDecoder::create(*jpegFormat)) decoder_ = std::move(*decoder);
}

V4L2Unpacker::~V4L2Unpacker() = default;

PixelBufferRef V4L2Unpacker::unpack(std::span<const uint8_t> bytes) {
    if (!subtype_ || bytes.empty()) return nullptr;
    if (subtype_ == CameraFormat::MotionJPEG) return decode(bytes);
    if (imageFormatOfDriverFormat(subtype_) != QImage::Format_Invalid) return convert(bytes);
    const bool isPacked = subtype_ == CameraFormat::YUYV || subtype_ == CameraFormat::UYVY;
    const auto planar =
        format_.quantization == V4L2_QUANTIZATION_FULL_RANGE ? PixelFormat::NV12FullRange : PixelFormat::NV12;
    auto picture =
        PixelBuffer::create({int(format_.width), int(format_.height)}, isPacked ? PixelFormat::UYVY : planar);
    if (!picture || !(isPacked ? copyPacked(bytes, *picture) : copyPlanar(bytes, *picture))) return nullptr;
    picture->attachments.opaque = true;
    picture->attachments.yCbCrMatrix = matrixOf(format_);
    picture->attachments.fieldCount = V4L2_FIELD_HAS_BOTH(format_.field) ? 2 : 1;
    return picture;
}

PixelBufferRef V4L2Unpacker::decode(std::span<const uint8_t> bytes) {
    if (!decoder_) return nullptr;
    const auto data = QByteArray::fromRawData(reinterpret_cast<const char*>(bytes.data()), qsizetype(bytes.size()));
    // Without its end mark it was cut short on the way, and the decoder would fill it up with what it has. But some
    // cameras never send that mark.
    constexpr int someAtLeast = 10;
    if (std::string_view(data.data(), bytes.size()).rfind("\xff\xd9") != std::string_view::npos)
        sendsEndMarks_ = true;
    else if (sendsEndMarks_ || ++unmarked_ < someAtLeast)
        return nullptr;
    const auto pictures = decoder_->decode(SampleBuffer::coded(jpegFormat, data, {{}, MediaTime::zero()}, true));
    return pictures && !pictures->empty() ? pictures->back()->image : nullptr;
}

PixelBufferRef V4L2Unpacker::convert(std::span<const uint8_t> bytes) const {
    const QImage::Format format = imageFormatOfDriverFormat(subtype_);
    const size_t length = size_t(format_.width) * QImage::toPixelFormat(format).bitsPerPixel() / 8;
    const size_t stride = std::max<size_t>(format_.bytesperline, length);
    if (bytes.size() < stride * (format_.height - 1) + length) return nullptr;
    const QImage image(bytes.data(), int(format_.width), int(format_.height), qsizetype(stride), format);
    const auto picture = PixelBuffer::fromImage(image.convertToFormat(QImage::Format_ARGB32_Premultiplied));
    if (!picture) return nullptr;
    picture->attachments.opaque = true;
    picture->attachments.fieldCount = V4L2_FIELD_HAS_BOTH(format_.field) ? 2 : 1;
    return picture;
}

bool V4L2Unpacker::copyPacked(std::span<const uint8_t> bytes, PixelBuffer& picture) const {
    const size_t length = size_t(picture.width() + 1) / 2 * 4, stride = std::max<size_t>(format_.bytesperline, length);
    if (bytes.size() < stride * (picture.height() - 1) + length) return false;
    for (int y = 0; y < picture.height(); ++y) {
        if (subtype_ == CameraFormat::YUYV)
            swapPairs(&bytes[y * stride], picture.row(y), length);
        else
            std::memcpy(picture.row(y), &bytes[y * stride], length);
        if (format_.quantization == V4L2_QUANTIZATION_FULL_RANGE) narrow(picture.row(y), length);
    }
    return true;
}

bool V4L2Unpacker::copyPlanar(std::span<const uint8_t> bytes, PixelBuffer& picture) const {
    const auto& colors = picture.plane(1);
    const size_t pairs = size_t(colors.width), stride = std::max<size_t>(format_.bytesperline, pairs * 2);
    if (bytes.size() < stride * size_t(picture.height() + colors.height)) return false;
    for (int y = 0; y < picture.height(); ++y) std::memcpy(picture.row(y), &bytes[y * stride], size_t(picture.width()));
    const uint8_t* from = &bytes[stride * picture.height()];
    for (int y = 0; y < colors.height; ++y) {
        uint8_t* row = colors.data + size_t(y) * colors.bytesPerRow;
        if (subtype_ == CameraFormat::NV12)
            std::memcpy(row, from + y * stride, pairs * 2);
        else
            interleaveColors(from + y * (stride / 2), from + (colors.height + y) * (stride / 2), row, pairs);
    }
    return true;
}

} // namespace vela
