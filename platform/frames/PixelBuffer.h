#pragma once

#include <QImage>
#include <QRectF>
#include <QSize>
#include <QVariant>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace vela {

// Four-character codes, as they are stored.
constexpr uint32_t fourCharCode(const char (&text)[5]) {
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 | uint32_t(uint8_t(text[2])) << 8 |
           uint8_t(text[3]);
}

enum class PixelFormat : uint32_t {
    BGRA = fourCharCode("BGRA"), // the format of all drawing, premultiplied
    BGRX = fourCharCode("BGRX"), // the same without alpha: always opaque, whatever the fourth byte says
    RGBA = fourCharCode("RGBA"),
    ARGB = 32,
    UYVY = fourCharCode("2vuy"), // 4:2:2, bytes U Y V Y, video range
    NV12 = fourCharCode("420v"), // 4:2:0, two planes, video range
    NV12FullRange = fourCharCode("420f"),
};

class MemoryShelf;

// The picture that travels. Whoever makes it fills it; once handed on as `PixelBufferRef` its bytes never change and
// anyone may keep it. Top row first, rows aligned to 64 bytes.
class PixelBuffer {
public:
    // What is known of the picture beside its bytes.
    struct Attachments {
        QString colorSpace = QStringLiteral("sRGB");
        QString yCbCrMatrix; // "601", "709" or empty: by size
        QSize pixelAspect{1, 1};
        QRectF cleanAperture; // empty: the whole picture
        int fieldCount = 1;
        bool opaque = false;        // every alpha is known to be full
        bool straightAlpha = false; // colours not yet multiplied by alpha
        QVariantMap others;
    };
    struct Plane {
        uint8_t* data = nullptr;
        int width = 0, height = 0, bytesPerRow = 0;
    };

    // Contents are undefined. Null when the size is not positive or the memory is not to be had. The memory of pictures
    // that went is used again, so a steady stream of them allocates nothing.
    static std::shared_ptr<PixelBuffer> create(QSize size, PixelFormat format = PixelFormat::BGRA);
    // Around somebody's memory; `release` runs when the last holder lets go, or at once with a null result when the
    // planes do not hold such a picture.
    static std::shared_ptr<PixelBuffer> wrap(QSize size, PixelFormat format, std::vector<Plane> planes,
                                             std::function<void()> release);
    // In memory that other processes can map: `descriptor` answers the file.
    static std::shared_ptr<PixelBuffer> createShared(QSize size, PixelFormat format = PixelFormat::BGRA);
    // Converted to premultiplied BGRA; copies only when the image needs it. Not for images that merely view memory
    // which may go before them.
    static std::shared_ptr<PixelBuffer> fromImage(const QImage& image);
    ~PixelBuffer();
    PixelBuffer(const PixelBuffer&) = delete;

    QSize size() const { return size_; }
    int width() const { return size_.width(); }
    int height() const { return size_.height(); }
    PixelFormat format() const { return format_; }
    int planeCount() const { return int(planes_.size()); }
    const Plane& plane(int index = 0) const { return planes_[index]; }
    int bytesPerRow() const { return planes_[0].bytesPerRow; }
    const uint8_t* bytes() const { return planes_[0].data; }
    uint8_t* bytes() { return planes_[0].data; }
    const uint8_t* row(int y) const { return planes_[0].data + size_t(y) * planes_[0].bytesPerRow; }
    uint8_t* row(int y) { return planes_[0].data + size_t(y) * planes_[0].bytesPerRow; }
    int descriptor() const { return descriptor_; } // -1 unless made shared

    // A view without a copy, which keeps the buffer alive. To read only. Other formats are converted first.
    static QImage image(const std::shared_ptr<const PixelBuffer>& buffer);
    // The picture as premultiplied BGRA: itself when it is that, else converted once and kept with it.
    static std::shared_ptr<const PixelBuffer> bgra(const std::shared_ptr<const PixelBuffer>& buffer);
    // Keeps another form of the picture for all, made by the first who asks; `kind` names it.
    std::shared_ptr<const PixelBuffer> derived(int kind,
                                               const std::function<std::shared_ptr<PixelBuffer>()>& make) const;

    Attachments attachments;

private:
    friend class PixelBufferPool;
    PixelBuffer() = default;
    static std::shared_ptr<PixelBuffer> create(QSize size, PixelFormat format,
                                               const std::shared_ptr<MemoryShelf>& shelf);
    QSize size_;
    PixelFormat format_ = PixelFormat::BGRA;
    std::vector<Plane> planes_;
    std::function<void()> release_;
    int descriptor_ = -1;
    mutable std::mutex derivedMutex_;
    mutable std::vector<std::pair<int, std::shared_ptr<const PixelBuffer>>> derived_;
};

using PixelBufferRef = std::shared_ptr<const PixelBuffer>;

// Buffers of one kind that are used again when nobody holds them any more. Safe from any thread; buffers may outlive
// the pool.
class PixelBufferPool {
public:
    // `shared`: in memory that other processes can map.
    PixelBufferPool(QSize size, PixelFormat format = PixelFormat::BGRA, int minimum = 2, bool shared = false);
    // Contents are those of an earlier use. Null when the size is not positive or there is no memory.
    std::shared_ptr<PixelBuffer> take();
    // Frees the idle buffers beyond the minimum that have not been used for the time.
    void flush(double idleSeconds = 0.5);
    QSize size() const { return size_; }
    PixelFormat format() const { return format_; }
    int buffersAlive() const;

private:
    QSize size_;
    PixelFormat format_;
    int minimum_;
    std::shared_ptr<MemoryShelf> shelf_;
};

} // namespace vela
