#include "platform/frames/PixelBuffer.h"

#include "platform/frames/PictureMemory.h"
#include "platform/frames/PixelConversion.h"

#include <algorithm>
#include <thread>

namespace vela {

namespace {

constexpr int rowAlignment = 64;
constexpr int largestSide = 32768; // beyond it no picture is real, and sizes would overflow

bool isDrawable(QSize size) {
    return size.width() > 0 && size.height() > 0 && size.width() <= largestSide && size.height() <= largestSide;
}

// The planes of a format with rows as short as they can be, without memory.
std::vector<PixelBuffer::Plane> planesFor(QSize size, PixelFormat format) {
    int width = size.width(), height = size.height(), halfWidth = (width + 1) / 2;
    switch (format) {
    case PixelFormat::UYVY:
        return {{nullptr, width, height, halfWidth * 4}};
    case PixelFormat::NV12:
    case PixelFormat::NV12FullRange:
        return {{nullptr, width, height, width}, {nullptr, halfWidth, (height + 1) / 2, halfWidth * 2}};
    default:
        return {{nullptr, width, height, width * 4}};
    }
}

bool holds(const std::vector<PixelBuffer::Plane>& planes, const std::vector<PixelBuffer::Plane>& wanted) {
    return std::equal(planes.begin(), planes.end(), wanted.begin(), wanted.end(), [](auto& plane, auto& least) {
        return plane.data && plane.height >= least.height && plane.bytesPerRow >= least.bytesPerRow;
    });
}

} // namespace

std::shared_ptr<PixelBuffer> PixelBuffer::create(QSize size, PixelFormat format,
                                                 const std::shared_ptr<MemoryShelf>& shelf) {
    if (!isDrawable(size)) return nullptr;
    auto planes = planesFor(size, format);
    size_t bytes = 0;
    for (auto& plane : planes) {
        plane.bytesPerRow = (plane.bytesPerRow + rowAlignment - 1) / rowAlignment * rowAlignment;
        bytes += size_t(plane.bytesPerRow) * plane.height;
    }
    MemoryBlock block = shelf->take(bytes);
    if (!block.data) return nullptr;
    uint8_t* at = block.data;
    for (auto& plane : planes) {
        plane.data = at;
        at += size_t(plane.bytesPerRow) * plane.height;
    }
    auto buffer = wrap(size, format, std::move(planes), [shelf, block] { shelf->give(block); });
    buffer->descriptor_ = block.descriptor;
    return buffer;
}

std::shared_ptr<PixelBuffer> PixelBuffer::create(QSize size, PixelFormat format) {
    MemoryShelf::common()->flush(std::chrono::seconds(1), 0);
    return create(size, format, MemoryShelf::common());
}

std::shared_ptr<PixelBuffer> PixelBuffer::createShared(QSize size, PixelFormat format) {
    return create(size, format, std::make_shared<MemoryShelf>(true));
}

std::shared_ptr<PixelBuffer> PixelBuffer::wrap(QSize size, PixelFormat format, std::vector<Plane> planes,
                                               std::function<void()> release) {
    if (!isDrawable(size) || !holds(planes, planesFor(size, format))) {
        if (release) release();
        return nullptr;
    }
    std::shared_ptr<PixelBuffer> buffer(new PixelBuffer);
    buffer->size_ = size;
    buffer->format_ = format;
    buffer->attachments.opaque = format == PixelFormat::BGRX;
    buffer->planes_ = std::move(planes);
    buffer->release_ = std::move(release);
    return buffer;
}

// A photo takes a hundred megabytes, so it isn't copied for a byte that nobody uses.
static bool isOpaqueAsItIs(const QImage& image) {
    if (image.format() != QImage::Format_RGB32) return false;
    QRgb common = 0xff000000;
    for (int y = 0; y < image.height(); ++y) {
        const auto* row = reinterpret_cast<const QRgb*>(image.constScanLine(y));
        for (int x = 0; x < image.width(); ++x) common &= row[x];
    }
    return common == 0xff000000;
}

std::shared_ptr<PixelBuffer> PixelBuffer::fromImage(const QImage& image) {
    const QImage pixels = isOpaqueAsItIs(image) ? image : image.convertToFormat(QImage::Format_ARGB32_Premultiplied);
    if (pixels.isNull()) return nullptr;
    Plane plane{const_cast<uint8_t*>(pixels.constBits()), pixels.width(), pixels.height(), int(pixels.bytesPerLine())};
    auto buffer = wrap(pixels.size(), PixelFormat::BGRA, {plane}, [pixels] {});
    if (buffer) buffer->attachments.opaque = !image.hasAlphaChannel();
    return buffer;
}

PixelBuffer::~PixelBuffer() {
    if (release_) release_();
}

QImage PixelBuffer::image(const std::shared_ptr<const PixelBuffer>& buffer) {
    auto pixels = bgra(buffer);
    if (!pixels) return {};
    auto* holder = new std::shared_ptr<const PixelBuffer>(pixels);
    return QImage(
        pixels->bytes(), pixels->width(), pixels->height(), pixels->bytesPerRow(), QImage::Format_ARGB32_Premultiplied,
        [](void* held) { delete static_cast<std::shared_ptr<const PixelBuffer>*>(held); }, holder);
}

std::shared_ptr<const PixelBuffer> PixelBuffer::bgra(const std::shared_ptr<const PixelBuffer>& buffer) {
    if (!buffer || (buffer->format() == PixelFormat::BGRA && !buffer->attachments.straightAlpha)) return buffer;
    return buffer->derived(int(PixelFormat::BGRA), [&] {
        auto pixels = create(buffer->size());
        if (pixels) convertPixels(*buffer, *pixels);
        return pixels;
    });
}

// Who converts the picture may be a thread that has no processor for long. The program then rather does it once more:
// the result doesn't hold the mutex after some two milliseconds.
static std::unique_lock<std::mutex> lockedSoon(std::mutex& mutex) {
    std::unique_lock lock(mutex, std::try_to_lock);
    for (int naps = 0; !lock && naps < 20; ++naps) {
        std::this_thread::sleep_for(std::chrono::microseconds(100));
        (void)lock.try_lock();
    }
    return lock;
}

std::shared_ptr<const PixelBuffer>
PixelBuffer::derived(int kind, const std::function<std::shared_ptr<PixelBuffer>()>& make) const {
    const auto lock = lockedSoon(derivedMutex_);
    if (!lock) return make();
    for (auto& [known, picture] : derived_) {
        if (known == kind) return picture;
    }
    std::shared_ptr<const PixelBuffer> picture = make();
    if (picture) derived_.emplace_back(kind, picture);
    return picture;
}

PixelBufferPool::PixelBufferPool(QSize size, PixelFormat format, int minimum, bool shared)
    : size_(size), format_(format), minimum_(minimum), shelf_(std::make_shared<MemoryShelf>(shared)) {}

std::shared_ptr<PixelBuffer> PixelBufferPool::take() {
    return PixelBuffer::create(size_, format_, shelf_);
}

void PixelBufferPool::flush(double idleSeconds) {
    shelf_->flush(clockSpan(std::chrono::duration<double>(idleSeconds)), minimum_);
}

int PixelBufferPool::buffersAlive() const {
    return shelf_->alive();
}

} // namespace vela
