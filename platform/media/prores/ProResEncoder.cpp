#include "platform/media/prores/ProResEncoder.h"

#include "platform/media/Libav.h"
#include "platform/media/PictureFitter.h"
#include "platform/threads/Processors.h"
#include "platform/threads/Queue.h"

#include <QtEndian>
#include <algorithm>
#include <bit>
#include <cmath>

extern "C" {
#include <libavutil/frame.h>
}

namespace vela {

namespace {

using Matrix = std::array<uint8_t, 64>;
constexpr Matrix proxyMatrix{4,  7,  9,  11, 13, 14, 15, 63, 7,  7,  11, 12, 14, 15, 63, 63, 9,  11, 13, 14, 15, 63,
                             63, 63, 11, 11, 13, 14, 63, 63, 63, 63, 11, 13, 14, 63, 63, 63, 63, 63, 13, 14, 63, 63,
                             63, 63, 63, 63, 13, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63, 63};
constexpr Matrix lightMatrix{4,  5,  6,  7,  9, 11, 13, 15, 5,  5,  7,  8,  11, 13, 15, 17, 6,  7,  9,  11, 13, 15,
                             15, 17, 7,  7,  9, 11, 13, 15, 17, 19, 7,  9,  11, 13, 14, 16, 19, 23, 9,  11, 13, 14,
                             16, 19, 23, 29, 9, 11, 13, 15, 17, 21, 28, 35, 11, 13, 16, 17, 21, 28, 35, 41};
constexpr Matrix standardMatrix{4, 4,  5,  5,  6, 7, 7, 9, 4,  4,  5,  6,  7, 7, 9, 9,  5,  5,  6,  7, 7, 9,
                                9, 10, 5,  5,  6, 7, 7, 9, 9,  10, 5,  6,  7, 7, 8, 9,  10, 12, 6,  7, 7, 8,
                                9, 10, 12, 15, 6, 7, 7, 9, 10, 11, 14, 17, 7, 7, 9, 10, 11, 14, 17, 21};
constexpr Matrix highMatrix{4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4,
                            4, 4, 4, 4, 4, 4, 4, 4, 4, 5, 4, 4, 4, 4, 4, 4, 5, 5, 4, 4, 4, 4,
                            4, 5, 5, 6, 4, 4, 4, 4, 5, 5, 6, 7, 4, 4, 4, 4, 5, 6, 7, 7};

constexpr int headSize = 148;
constexpr double coarsest = 16; // for whole pictures; what is still larger then may be so

} // namespace

struct ProResEncoder::Kind {
    uint32_t type;
    const Matrix& matrix;
    int bits; // for a macroblock of Full HD
    double finest;
    bool isFull = false;

    // Small pictures have more detail in each macroblock.
    double bytesFor(double macroblocks) const {
        return bits * macroblocks / 8 * std::max(1.0, std::pow(8160 / macroblocks, 0.3));
    }
};

std::unique_ptr<ProResEncoder> ProResEncoder::create(uint32_t codec, QSize size) {
    static const Kind kinds[] = {
        {fourCharCode("apco"), proxyMatrix, 184, 4},       {fourCharCode("apcs"), lightMatrix, 417, 2},
        {fourCharCode("apcn"), standardMatrix, 601, 2},    {fourCharCode("apch"), highMatrix, 900, 1},
        {fourCharCode("ap4h"), highMatrix, 1350, 1, true}, {fourCharCode("ap4x"), highMatrix, 2045, 1, true}};
    const auto* kind = std::ranges::find(kinds, codec, &Kind::type);
    if (kind == std::end(kinds)) return nullptr;
    return std::unique_ptr<ProResEncoder>(new ProResEncoder(*kind, size));
}

ProResEncoder::ProResEncoder(const Kind& kind, QSize size)
    : kind_(kind),
      format_([&] {
          auto format = std::make_shared<FormatDescription>();
          format->mediaType = MediaType::Video;
          format->subtype = kind.type;
          format->dimensions = size;
          return format;
      }()),
      form_{kind.matrix, kind.isFull, size.height() <= 576},
      columns_((size.width() + 15) / 16),
      rows_((size.height() + 15) / 16),
      wantedSize_(kind.bytesFor(columns_ * rows_)),
      fitter_(std::make_unique<PictureFitter>(size, libavPixelFormat(PixelFormat::BGRA))) {}

ProResEncoder::~ProResEncoder() {
    for (auto& picture : coming_) picture.wait(); // it uses this object
}

PixelBufferRef ProResEncoder::fitted(const PixelBufferRef& picture) {
    if (!picture || picture->size() == format_->dimensions) return picture;
    const std::shared_ptr<AVFrame> frame = fitter_->fit(picture);
    if (!frame) return nullptr;
    auto result = PixelBuffer::wrap(format_->dimensions, PixelFormat::BGRA,
                                    {{frame->data[0], frame->width, frame->height, frame->linesize[0]}}, [frame] {});
    if (result) result->attachments.opaque = picture->attachments.opaque;
    return result;
}

Result<std::vector<SampleBufferRef>> ProResEncoder::encode(const SampleBufferRef& sample, bool) {
    const PixelBufferRef picture = fitted(PixelBuffer::bgra(sample->image));
    if (!picture) return mediaError(QStringLiteral("No picture to encode"));
    auto task = std::make_shared<std::packaged_task<SampleBufferRef()>>([this, picture, timing = sample->timing] {
        return SampleBuffer::coded(format_, code(*picture), timing, true);
    });
    coming_.push_back(task->get_future());
    Queue::global(Queue::Quality::UserInitiated).async([task] { (*task)(); });
    return takeCoded(size_t(std::clamp(processorCount(), 2, 16)));
}

Result<std::vector<SampleBufferRef>> ProResEncoder::finish() {
    return takeCoded(0);
}

std::vector<SampleBufferRef> ProResEncoder::takeCoded(size_t most) {
    std::vector<SampleBufferRef> samples;
    while (!coming_.empty()) {
        const bool isReady = coming_.front().wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        if (!isReady && coming_.size() <= most) break;
        samples.push_back(coming_.front().get());
        coming_.pop_front();
    }
    return samples;
}

QByteArray ProResEncoder::code(const PixelBuffer& picture) {
    const int slices = rows_ * (columns_ / 8 + std::popcount(unsigned(columns_ % 8)));
    const double quantizer = quantizer_, wantedPart = wantedSize_ / (rows_ * columns_);
    QByteArray bytes = head(slices);
    qsizetype sizeAt = bytes.size();
    bytes.resize(sizeAt + slices * 2);
    bytes.reserve(bytes.size() + qsizetype(wantedSize_ * 1.5));
    ProResSlice slice(form_);
    for (int row = 0; row < rows_; ++row) {
        for (int column = 0, count = 8; column < columns_; column += count) {
            while (columns_ - column < count) count /= 2;
            slice.load(picture, column * 16, row * 16, count);
            auto coded = slice.encode(int(std::lround(quantizer)));
            // A part with much detail may take more than its share, but not without limit.
            const double excess = double(coded.size()) / (wantedPart * count * 4);
            if (excess > 1) coded = slice.encode(std::min(int(quantizer * excess) + 1, ProResSlice::largestQuantizer));
            bytes.append(reinterpret_cast<const char*>(coded.data()), qsizetype(coded.size()));
            qToBigEndian(quint16(coded.size()), bytes.data() + sizeAt);
            sizeAt += 2;
        }
    }
    qToBigEndian(quint32(bytes.size()), bytes.data());
    qToBigEndian(quint32(bytes.size() - 8 - headSize), bytes.data() + 8 + headSize + 1);
    // The next pictures are most likely as hard to code as this one.
    quantizer_ = std::clamp(quantizer * std::pow(double(bytes.size()) / wantedSize_, 0.7), kind_.finest, coarsest);
    return bytes;
}

// All up to the sizes of the slices. The sizes of the whole and of the picture are put in later.
QByteArray ProResEncoder::head(int slices) const {
    QByteArray bytes;
    auto put = [&](auto... numbers) {
        auto one = [&](auto number) {
            number = qToBigEndian(number);
            bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
        };
        (one(numbers), ...);
    };
    const quint8 matrix = form_.isSmall ? 6 : 1;  // BT.601 or BT.709, which has the other two
    const quint16 version = form_.isFull ? 1 : 0; // the older one knows neither colours for every pixel nor alpha
    put(quint32(0), fourCharCode("icpf"), quint16(headSize), version, fourCharCode("vela"));
    put(quint16(format_->dimensions.width()), quint16(format_->dimensions.height()));
    put(quint8(form_.isFull ? 0xc0 : 0x80), quint8(0), quint8(1), quint8(1), matrix);
    put(quint8(form_.isFull ? 2 : 0), quint8(0)); // alpha in 16 bits, or none
    put(quint8(3));                               // the matrices for luma and colours follow
    for (int i = 0; i < 2; ++i) bytes.append(reinterpret_cast<const char*>(form_.matrix.data()), 64);
    put(quint8(8 << 3), quint32(0), quint16(slices), quint8(3 << 4));
    return bytes;
}

} // namespace vela
