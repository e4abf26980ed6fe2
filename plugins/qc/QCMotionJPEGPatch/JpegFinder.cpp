#include "plugins/qc/QCMotionJPEGPatch/JpegFinder.h"

#include <QByteArrayView>
#include <algorithm>

namespace vela {

void JpegFinder::append(const QByteArray& bytes) {
    if (buffer_.size() > largestBuffer) *this = {};
    qsizetype from = std::max<qsizetype>(0, buffer_.size() - 1); // a marker may come in two pieces
    buffer_.append(bytes);
    while (true) {
        const bool hasBegun = start_ >= 0;
        const qsizetype marker =
            buffer_.indexOf(hasBegun ? QByteArrayView("\xff\xd9") : QByteArrayView("\xff\xd8"), from);
        if (marker < 0) return;
        if (hasBegun) {
            first_ = start_;
            length_ = marker + 2 - start_;
        }
        start_ = hasBegun ? -1 : marker;
        from = marker + 1;
    }
}

QByteArray JpegFinder::take() {
    const QByteArray picture = buffer_.mid(first_, length_);
    const qsizetype end = first_ + length_;
    buffer_.remove(0, end);
    if (start_ >= 0) start_ -= end;
    first_ = length_ = 0;
    return picture;
}

} // namespace vela
