#include "platform/media/live/RawPictures.h"

#include <QtEndian>

namespace vela {

namespace {

constexpr size_t partHeader = 8, listHeader = 12;
constexpr uint32_t largestPart = 1 << 28;

uint32_t numberAt(const QByteArray& bytes, qsizetype at) {
    return at + 4 <= bytes.size() ? qFromLittleEndian<uint32_t>(bytes.constData() + at) : 0;
}

// From the first format that follows a track of pictures. Its height is negative when the top row comes first.
QSize sizeOfPictures(const QByteArray& header) {
    const qsizetype format = header.indexOf("strf", header.indexOf("vids"));
    if (format < 0 || numberAt(header, format + 20) >> 16 != 32) return {};
    const QSize size(int32_t(numberAt(header, format + 12)), -int32_t(numberAt(header, format + 16)));
    return size.isEmpty() || size.width() > 16384 || size.height() > 16384 ? QSize() : size;
}

} // namespace

std::optional<size_t> RawPictures::read(std::span<uint8_t> into) {
    if (ready_.isEmpty() && !readPart()) return std::nullopt;
    const size_t count = std::min(into.size(), size_t(ready_.size()));
    std::copy_n(ready_.constData(), count, into.data());
    ready_.remove(0, qsizetype(count));
    return count;
}

PixelBufferRef RawPictures::next() {
    if (pictures_.empty()) return nullptr;
    PixelBufferRef picture = std::move(pictures_.front());
    pictures_.pop_front();
    return picture;
}

bool RawPictures::append(size_t count) {
    const qsizetype before = ready_.size();
    ready_.resize(before + qsizetype(count));
    if (fill_({reinterpret_cast<uint8_t*>(ready_.data()) + before, count})) return true;
    ready_.clear(); // a part that was cut off
    return false;
}

bool RawPictures::readPart() {
    if (!append(partHeader)) return false;
    const QByteArray header = ready_;
    const uint32_t length = numberAt(header, 4), padded = length + (length & 1);
    const bool isList = header.startsWith("RIFF") || header.startsWith("LIST");
    if (isInHeader_ && isList) {
        if (!append(listHeader - partHeader)) return false;
        const QByteArray kind = ready_.mid(partHeader);
        isInHeader_ = kind != "movi";
        if (kind == "movi" || kind == "AVI ") return true; // their parts follow
        if (length > largestPart || length < 4 || !append(padded - 4)) return false;
        if (kind == "hdrl") size_ = sizeOfPictures(ready_);
        return true;
    }
    const bool isPicture = !isInHeader_ && !size_.isEmpty() && header.mid(2, 2) == "dc" &&
                           length == uint32_t(size_.width()) * 4 * uint32_t(size_.height());
    if (isPicture) return readPicture(header);
    return length <= largestPart && append(padded);
}

bool RawPictures::readPicture(const QByteArray& header) {
    const auto picture = PixelBuffer::create(size_);
    if (!picture) return false;
    const size_t row = size_t(size_.width()) * 4;
    if (size_t(picture->bytesPerRow()) == row) {
        if (!fill_({picture->bytes(), row * size_t(size_.height())})) return false;
    } else {
        for (int y = 0; y < size_.height(); ++y)
            if (!fill_({picture->row(y), row})) return false;
    }
    picture->attachments.straightAlpha = true;
    pictures_.push_back(picture);
    ready_ = header.first(4) + QByteArray("\1\0\0\0\0\0", 6); // one byte, and one that evens it
    return true;
}

} // namespace vela
