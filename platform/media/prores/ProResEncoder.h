#pragma once

#include "platform/media/VideoEncoder.h"
#include "platform/media/prores/ProResSlice.h"

#include <atomic>
#include <deque>
#include <future>

namespace vela {

class PictureFitter;

// Codes ProRes on all processors: each picture by itself, some at the same time.
class ProResEncoder : public VideoEncoder {
public:
    // Null for other codecs.
    static std::unique_ptr<ProResEncoder> create(uint32_t codec, QSize size);
    ~ProResEncoder() override;

    const std::shared_ptr<const FormatDescription>& format() const override { return format_; }
    Result<std::vector<SampleBufferRef>> encode(const SampleBufferRef& picture, bool forceKeyFrame) override;
    Result<std::vector<SampleBufferRef>> finish() override;
    bool setAverageBitRate(int64_t) override { return false; }

private:
    struct Kind;
    ProResEncoder(const Kind& kind, QSize size);
    PixelBufferRef fitted(const PixelBufferRef& picture);
    // Waits until at most `most` pictures are being coded, and takes the others in their order.
    std::vector<SampleBufferRef> takeCoded(size_t most);
    // On any thread.
    QByteArray code(const PixelBuffer& picture);
    QByteArray head(int slices) const;

    const Kind& kind_;
    const std::shared_ptr<const FormatDescription> format_;
    const ProResSlice::Form form_;
    const int columns_, rows_; // of macroblocks
    const double wantedSize_;  // bytes of a picture
    std::atomic<double> quantizer_{4};
    const std::unique_ptr<PictureFitter> fitter_;
    std::deque<std::future<SampleBufferRef>> coming_;
};

} // namespace vela
