#pragma once

#include <QByteArray>

namespace vela {

// Cuts whole JPEG pictures out of a stream of bytes by their start and end markers; whatever lies between them is
// passed over. Keeps the newest complete one.
class JpegFinder {
public:
    void append(const QByteArray& bytes);
    bool hasPicture() const { return length_ > 0; }
    // The newest whole picture. It and all before it are dropped.
    QByteArray take();

private:
    static constexpr qsizetype largestBuffer = 10'000'000;
    QByteArray buffer_;
    qsizetype start_ = -1;             // of the picture that has begun
    qsizetype first_ = 0, length_ = 0; // of the newest whole one
};

} // namespace vela
