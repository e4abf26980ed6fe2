#include "platform/graphics/Recording.h"

#include "platform/graphics/DrawingCost.h"
#include "platform/graphics/SpareBuffer.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/ParallelFor.h"

#include <algorithm>
#include <mutex>
#include <numeric>

namespace vela {

namespace {

thread_local uint64_t chargedByThisThread = 0;

void charge(const Drawing& drawing, uint64_t nanoseconds) {
    if (!drawing.cost) return;
    drawing.cost->nanoseconds += nanoseconds;
    chargedByThisThread += nanoseconds;
}

// Preparing may carry out what others have recorded, which is theirs to pay.
void prepareAndCharge(Drawing& drawing) {
    const uint64_t begin = hostTime(), chargedBefore = chargedByThisThread;
    drawing.prepare();
    charge(drawing, hostTime() - begin - (chargedByThisThread - chargedBefore));
}

// Whether the picture can be handed out in place of a copy. A part of a larger one can't: its last row is cut short.
bool canStandFor(const PixelBuffer& picture, const PixelBuffer& target) {
    constexpr uintptr_t rowAlignment = 64;
    return picture.bytesPerRow() == target.bytesPerRow() && uintptr_t(picture.bytes()) % rowAlignment == 0 &&
           picture.attachments.others.isEmpty() && picture.attachments.yCbCrMatrix.isEmpty();
}

// The latest that was needed, as long as somebody holds it: a show on which nothing is on air clears no frame.
PixelBufferRef blankFor(const std::shared_ptr<PixelBuffer>& target) {
    static std::mutex mutex;
    static std::weak_ptr<const PixelBuffer> latest;
    std::lock_guard lock(mutex);
    const PixelBufferRef known = latest.lock();
    if (known && known->size() == target->size() && canStandFor(*known, *target)) return known;
    for (int y = 0; y < target->height(); ++y) clearRow(reinterpret_cast<uint32_t*>(target->row(y)), target->width());
    latest = target;
    return target;
}

} // namespace

// A megabyte together with one picture above: what the near caches hold.
int Recording::bandPixels = 1920 * 32;

QRect Recording::area() const {
    QRect all;
    for (auto& drawing : drawings_) all |= drawing->area();
    return all & limit_;
}

bool Recording::isAllOver() const {
    return std::ranges::all_of(drawings_, [](auto& drawing) { return drawing->blend() == BlendMode::Over; });
}

bool Recording::isOpaque(const QRect& area) const {
    bool isOpaque = false;
    for (auto& drawing : drawings_) {
        if (drawing->covered().contains(area))
            isOpaque = drawing->coversOpaquely();
        else if (drawing->blend() == BlendMode::Copy || drawing->blend() == BlendMode::Keep ||
                 drawing->blend() == BlendMode::Erase)
            isOpaque = false;
    }
    return isOpaque;
}

void Recording::add(std::unique_ptr<Drawing> drawing) {
    if (!drawing || drawing->area().isEmpty()) return;
    if (drawing->covered().contains(limit_)) drawings_.clear();
    if (drawings_.empty()) drawing->drawnFirst();
    if (!drawing->cost) drawing->cost = DrawingCost::current();
    drawings_.push_back(std::move(drawing));
}

void Recording::append(Recording&& other) {
    for (auto& drawing : other.drawings_) add(std::move(drawing));
    other.drawings_.clear();
}

PixelBufferRef Recording::draw(const QRect& area, std::shared_ptr<PixelBuffer> target) {
    for (auto& drawing : drawings_) {
        if (drawing->area().intersects(area)) prepareAndCharge(*drawing);
    }
    const bool needsTarget = target && !target->attachments.others.remove(SpareBufferAttachment);
    if (!needsTarget && target && drawings_.empty()) return blankFor(target);
    if (!needsTarget && drawings_.size() == 1) {
        auto* picture = dynamic_cast<PictureDrawing*>(drawings_.front().get());
        const auto sole = picture ? picture->sole(area) : nullptr;
        if (sole && !target) return PixelBuffer::bgra(sole);
        if (sole && canStandFor(*sole, *target)) return sole;
    }
    if (!target) target = PixelBuffer::create(area.size());
    if (!target) return nullptr;
    target->attachments.opaque = isOpaque(area);
    drawBands({target->bytes(), target->bytesPerRow(), area});
    return target;
}

void Recording::drawBands(const PixelRows& all) const {
    const QRect& area = all.area;
    Efforts efforts(drawings_.size());
    const uint64_t begin = hostTime();
    int height = std::clamp(bandPixels / area.width(), 8, area.height() + 8);
    parallelFor((area.height() + height - 1) / height, [&](int band) {
        QRect rows(area.x(), area.y() + band * height, area.width(), height);
        drawBand(all.part(rows & area), efforts);
    });
    const double elapsed = double(hostTime() - begin), total = std::accumulate(efforts.begin(), efforts.end(), 1.0);
    for (size_t i = 0; i < drawings_.size(); ++i) charge(*drawings_[i], uint64_t(elapsed * double(efforts[i]) / total));
}

void Recording::drawBand(const PixelRows& band, Efforts& efforts) const {
    auto covering = std::find_if(drawings_.rbegin(), drawings_.rend(),
                                 [&](auto& drawing) { return drawing->covered().contains(band.area); });
    auto first = drawings_.begin();
    if (covering != drawings_.rend()) {
        first = std::prev(covering.base());
    } else {
        for (int y = band.area.top(); y <= band.area.bottom(); ++y)
            clearRow(band.at(band.area.x(), y), band.area.width());
    }
    for (uint64_t time = hostTime(); first != drawings_.end(); ++first) {
        if (!(*first)->area().intersects(band.area)) continue;
        (*first)->draw(band);
        const uint64_t begin = std::exchange(time, hostTime());
        efforts[size_t(first - drawings_.begin())].fetch_add(time - begin, std::memory_order_relaxed);
    }
}

} // namespace vela
