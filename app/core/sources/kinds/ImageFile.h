#pragma once

#include "app/core/rendering/NMVideoFrame.h"
#include "platform/threads/Queue.h"

#include <QBuffer>
#include <QImageReader>

namespace vela {

// What an image file holds. Pictures are upright, in sRGB, and ready to draw.
struct ImageFile {
    QImage picture;              // the first of an animation, the largest of an icon; null when the bytes are no image
    QByteArray animation;        // the bytes, when there is more than one frame to play
    QSize size = picture.size(); // as which it is shown; photos may have fewer pixels
    std::shared_ptr<const void> room; // counts the memory of the picture, for as long as it is held

    // A hundred photos would take more memory than many machines have. While all that are held exceed their room,
    // others are decoded with fewer pixels, but more than a program of that size shows.
    static ImageFile decode(const QByteArray& bytes, QSize program = {});
    static std::atomic<qint64> roomForWholePhotos; // in bytes; tests set it
    // Whether there are so many that those which nobody shows have to go.
    static bool isRoomTaken();
    // Of the upright picture, without decoding it; empty for no image, and for a drawing that names other files.
    static QSize sizeOf(const QString& path);
    // Whether decoding a picture of that size takes so long that nobody may wait for it.
    static bool isPhoto(QSize size) { return qint64(size.width()) * size.height() > 4'000'000; }
    static QStringList types(); // of the files that can be decoded
};

// Plays an animated image in real time for as long as it lives, as often as the file says. Frames are decoded one by
// one on a queue of its own, so a long animation takes no more memory than its file.
class ImageAnimation : public std::enable_shared_from_this<ImageAnimation> {
public:
    static std::shared_ptr<ImageAnimation> start(const QByteArray& bytes);
    // The one that is due now; null until the first is decoded. From any thread.
    VideoFrameRef frame() const;

private:
    void animationNextFrame();
    QImage readNext();

    const Queue animationQueue_{QStringLiteral("animationQueue")};
    QBuffer file_; // on the queue, as the next two
    std::unique_ptr<QImageReader> reader_;
    int repeats_ = -1; // still to come; without end when negative. The queue's, too
    std::chrono::steady_clock::time_point due_ = std::chrono::steady_clock::now();
    mutable std::mutex mutex_;
    VideoFrameRef frame_;
};

} // namespace vela
