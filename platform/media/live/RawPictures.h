#pragma once

#include "platform/frames/PixelBuffer.h"

#include <QByteArray>
#include <deque>
#include <span>

namespace vela {

// Takes the raw BGRA pictures out of an AVI stream on its way to FFmpeg's libraries, which would put each into fresh
// memory. Used by the thread that reads.
class RawPictures {
public:
    // Fills the span; false when the stream has ended before.
    using Fill = std::function<bool(std::span<uint8_t>)>;
    explicit RawPictures(Fill fill) : fill_(std::move(fill)) {}

    // The stream with a byte in place of each picture. None at the end.
    std::optional<size_t> read(std::span<uint8_t> into);
    // The picture whose place has been reached; null when the stream has none of this kind.
    PixelBufferRef next();

private:
    bool readPart();
    bool readPicture(const QByteArray& header);
    bool append(size_t count);

    const Fill fill_;
    QByteArray ready_; // to be handed on
    bool isInHeader_ = true;
    QSize size_;
    std::deque<PixelBufferRef> pictures_;
};

} // namespace vela
