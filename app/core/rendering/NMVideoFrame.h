#pragma once

#include "platform/frames/MediaTime.h"
#include "platform/graphics/Image.h"

#include <atomic>
#include <memory>
#include <mutex>

namespace vela {

// A picture with its time: how every producer (cameras, films, pictures, web pages, filters) hands pictures on. The
// producer sets times and flag after making it; from then on it is only read, on any thread.
class NMVideoFrame {
public:
    virtual ~NMVideoFrame() = default;
    NMVideoFrame(const NMVideoFrame&) = delete;

    // The picture as a composition takes it. Equal for two frames that show the same object.
    virtual Image videoFrame() const = 0;
    // In square pixels as shown; 0 x 0 without a picture.
    virtual QSize videoSize() const = 0;
    // The pixels, in the producer's format. Null without a picture or without memory.
    virtual PixelBufferRef imageBuffer() const = 0;

    // When the picture is to be shown, and for how long. Invalid until set, and then unknown.
    MediaTime presentationTimestamp() const;
    void setPresentationTimestamp(const MediaTime& time);
    MediaTime duration() const;
    void setDuration(const MediaTime& duration);
    // The content changes while `videoFrame` stays equal, so nobody may skip it for that.
    bool isAnimated() const { return isAnimated_; }
    void setIsAnimated(bool isAnimated) { isAnimated_ = isAnimated; }

protected:
    NMVideoFrame() = default;

private:
    mutable std::mutex mutex_;
    MediaTime presentationTimestamp_, duration_;
    std::atomic<bool> isAnimated_ = false;
};
using VideoFrameRef = std::shared_ptr<NMVideoFrame>;

// A producer's pixel buffer, as it is. By far the most frequent kind.
class NMCoreVideoFrame : public NMVideoFrame {
public:
    explicit NMCoreVideoFrame(PixelBufferRef imageBuffer);
    Image videoFrame() const override { return image_; }
    // The width by the buffer's pixel aspect; the height is never changed.
    QSize videoSize() const override;
    PixelBufferRef imageBuffer() const override { return imageBuffer_; }
    QImage image() const { return PixelBuffer::image(imageBuffer_); }

private:
    const PixelBufferRef imageBuffer_;
    const Image image_;
};

// A picture that is drawn when somebody asks for pixels.
class NMCoreImageFrame : public NMVideoFrame {
public:
    explicit NMCoreImageFrame(const Image& image) : image_(image) {}
    Image videoFrame() const override { return image_; }
    QSize videoSize() const override;
    PixelBufferRef imageBuffer() const override { return image_.pixels(); }

private:
    const Image image_;
};

// A still picture, such as a file or an icon. Any format is converted.
class NMNSImageFrame : public NMCoreImageFrame {
public:
    explicit NMNSImageFrame(const QImage& image) : NMCoreImageFrame(Image(image)) {}
};

} // namespace vela
