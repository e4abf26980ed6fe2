#include "platform/frames/FieldSeparator.h"

#include "platform/frames/Vectorized.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace vela {

namespace {

// A row of the other field, and its neighbours of the one that is shown.
struct Rows {
    const uint8_t *above, *own, *below;
};

Rows rowsAround(const PixelBuffer::Plane& plane, int y) {
    const auto row = [&](int at) { return plane.data + size_t(at) * plane.bytesPerRow; };
    return {row(y > 0 ? y - 1 : y + 1), row(y), row(y + 1 < plane.height ? y + 1 : y - 1)};
}

uint8_t distance(uint8_t a, uint8_t b) {
    return uint8_t(std::max(a, b) - std::min(a, b));
}

// Where nothing moves the other field's row is right, and the picture as sharp as it was sent. Elsewhere that row is of
// another moment, and is kept between its neighbours.
VELA_VECTORIZED void fillIn(Rows now, Rows before, uint8_t* __restrict to, size_t bytes) {
    constexpr uint8_t noise = 10;
    for (size_t i = 0; i < bytes; ++i) {
        const uint8_t above = now.above[i], own = now.own[i], below = now.below[i];
        const uint8_t around = std::max(distance(above, before.above[i]), distance(below, before.below[i]));
        const uint8_t moved = std::max(around, distance(own, before.own[i]));
        const uint8_t between = std::min(std::max(own, std::min(above, below)), std::max(above, below));
        to[i] = moved > noise ? between : own;
    }
}

// `field` is 0 for the upper one, which has the first row, and 1 for the lower one.
void separatePlane(const PixelBuffer::Plane& now, const PixelBuffer::Plane& before, int field,
                   const PixelBuffer::Plane& to) {
    const auto bytes = size_t(std::min({now.bytesPerRow, before.bytesPerRow, to.bytesPerRow}));
    for (int y = 0; y < to.height; ++y) {
        uint8_t* row = to.data + size_t(y) * to.bytesPerRow;
        if (y % 2 == field)
            std::memcpy(row, now.data + size_t(y) * now.bytesPerRow, bytes);
        else
            fillIn(rowsAround(now, y), rowsAround(before, y), row, bytes);
    }
}

} // namespace

SampleBufferRef FieldSeparator::first(const SampleBufferRef& sample) {
    const PixelBufferRef& picture = sample->image;
    const bool hasFields = picture && picture->attachments.fieldCount > 1 && picture->height() >= 4;
    before_ = std::exchange(now_, hasFields ? sample : nullptr);
    const SampleBufferRef made = hasFields ? pictureOf(false) : nullptr;
    return made ? made : sample;
}

SampleBufferRef FieldSeparator::second() const {
    return now_ ? pictureOf(true) : nullptr;
}

SampleBufferRef FieldSeparator::pictureOf(bool isSecond) const {
    const PixelBuffer& now = *now_->image;
    const auto whole = PixelBuffer::create(now.size(), now.format());
    if (!whole) return nullptr;
    whole->attachments = now.attachments;
    whole->attachments.fieldCount = 1;
    const bool isAlike = before_ && before_->image->size() == now.size() && before_->image->format() == now.format();
    const PixelBuffer& before = isAlike ? *before_->image : now;
    const bool beginsBelow = now.height() == 480 || now.height() == 486; // NTSC
    for (int index = 0; index < whole->planeCount(); ++index)
        separatePlane(now.plane(index), before.plane(index), isSecond != beginsBelow ? 1 : 0, whole->plane(index));

    SampleTiming timing = now_->timing;
    if (timing.duration.isNumeric()) {
        timing.duration = {timing.duration.value, timing.duration.timescale * 2};
        if (isSecond) timing.presentationTime = timing.presentationTime + timing.duration;
    }
    return SampleBuffer::video(whole, timing, now_->attachments);
}

} // namespace vela
