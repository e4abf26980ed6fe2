#include "graphics/Recording.h"

#include "threads/ParallelFor.h"

#include <algorithm>

namespace vela {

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
    drawings_.push_back(std::move(drawing));
}

void Recording::append(Recording&& other) {
    for (auto& drawing : other.drawings_) add(std::move(drawing));
    other.drawings_.clear();
}

PixelBufferRef Recording::draw(const QRect& area, std::shared_ptr<PixelBuffer> target) {
    for (auto& drawing : drawings_) {
        if (drawing->area().intersects(area)) drawing->prepare();
    }
    if (!target && drawings_.size() == 1) {
        auto* picture = dynamic_cast<PictureDrawing*>(drawings_.front().get());
        if (auto sole = picture ? picture->sole(area) : nullptr) return sole;
    }
    if (!target) target = PixelBuffer::create(area.size());
    if (!target) return nullptr;
    target->attachments.opaque = isOpaque(area);
    PixelRows all{target->bytes(), target->bytesPerRow(), area};
    int height = std::clamp(bandPixels / area.width(), 8, area.height() + 8);
    parallelFor((area.height() + height - 1) / height, [&](int band) {
        QRect rows(area.x(), area.y() + band * height, area.width(), height);
        drawBand(all.part(rows & area));
    });
    return target;
}

void Recording::drawBand(const PixelRows& band) const {
    auto covering = std::find_if(drawings_.rbegin(), drawings_.rend(),
                                 [&](auto& drawing) { return drawing->covered().contains(band.area); });
    auto first = drawings_.begin();
    if (covering != drawings_.rend()) {
        first = std::prev(covering.base());
    } else {
        for (int y = band.area.top(); y <= band.area.bottom(); ++y)
            clearRow(band.at(band.area.x(), y), band.area.width());
    }
    for (; first != drawings_.end(); ++first) (*first)->draw(band);
}

} // namespace vela
