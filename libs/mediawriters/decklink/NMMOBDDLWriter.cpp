#include "libs/mediawriters/decklink/NMMOBDDLWriter.h"

#include "libs/mediawriters/decklink/CardSound.h"
#include "platform/frames/PixelConversion.h"

#include <cstring>

namespace vela {

namespace {

std::shared_ptr<PixelBuffer> clearedPicture(QSize size) {
    auto picture = PixelBuffer::create(size);
    if (picture) std::memset(picture->bytes(), 0, size_t(picture->bytesPerRow()) * size.height());
    return picture;
}

PixelBufferRef centred(const PixelBufferRef& picture, QSize size) {
    if (!picture || picture->size() == size) return picture;
    const auto framed = clearedPicture(size);
    if (!framed) return nullptr;
    const QPoint corner((size.width() - picture->width()) / 2, (size.height() - picture->height()) / 2);
    const QRect common = QRect(corner, picture->size()) & QRect({}, size);
    for (int y = common.top(); y <= common.bottom(); ++y)
        std::memcpy(framed->row(y) + 4 * common.left(), picture->row(y - corner.y()) + 4 * (common.left() - corner.x()),
                    size_t(common.width()) * 4);
    return framed;
}

PixelBufferRef withStraightAlpha(const PixelBufferRef& picture) {
    const auto straight = PixelBuffer::create(picture->size());
    if (!straight) return nullptr;
    straight->attachments.straightAlpha = true;
    for (int y = 0; y < picture->height(); ++y) {
        const auto* from = reinterpret_cast<const QRgb*>(picture->row(y));
        std::transform(from, from + picture->width(), reinterpret_cast<QRgb*>(straight->row(y)),
                       [](QRgb pixel) { return qUnpremultiply(pixel); });
    }
    return straight;
}

} // namespace

NMMOBDDLWriter::NMMOBDDLWriter(const Ref<DeckLinkDevice>& device)
    : QueuedWriter(QStringLiteral("NMMOBDDLWriter")), device_(device), settings_(device->playbackSettings()) {}

NMMOBDDLWriter::~NMMOBDDLWriter() = default;

void NMMOBDDLWriter::open(CompletionHandler opened) {
    auto output = device_->openPlayback(settings_);
    // The run before may still be showing its last frames. It is given up after two seconds.
    for (int retries = 15; !output && settings_.videoFormat && retries > 0; --retries) {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        output = device_->openPlayback(settings_);
    }
    if (!output) return opened(output.error());
    output_ = std::move(*output);
    frameDuration_ = *deckLinkFrameRate(*settings_.videoFormat);
    if (settings_.audioFormat) sound_ = std::make_unique<CardSound>(settings_.audioFormat->audio);
    opened({});
}

int64_t NMMOBDDLWriter::firstSlotFrom(double seconds) const {
    constexpr double rounding = 1e-3;
    return int64_t(std::ceil(seconds / frameDuration_.seconds() - rounding));
}

void NMMOBDDLWriter::take(const SampleBufferRef& sample) {
    if (!output_ || !sample->presentationTime().isNumeric()) return;
    if (const Error failure = output_->failure()) return endWithError(failure);
    if (!zero_)
        zero_ = double(firstSlotFrom(output_->now() + lead - sample->presentationTime().seconds())) *
                frameDuration_.seconds();
    if (sample->image) return takePicture(*sample);
    if (const auto converted = sound_ ? sound_->convert(*sample, *zero_) : nullptr) output_->schedule(converted);
}

// Each slot shows the picture during which it begins.
void NMMOBDDLWriter::takePicture(const SampleBuffer& sample) {
    const int64_t soonest = firstSlotFrom(output_->now());
    int64_t slot = soonest, end = soonest + 1;
    if (isScheduled_) {
        const double time = *zero_ + sample.presentationTime().seconds();
        slot = firstSlotFrom(time);
        end = firstSlotFrom(time + (sample.duration().isNumeric() ? sample.duration() : frameDuration_).seconds());
    }
    slot = std::max(slot, nextSlot_);
    if (slot >= end) return;
    const auto picture = soonest < end ? forCard(sample.image) : nullptr;
    if (!picture) return noteDroppedFrame();
    for (slot = std::max(slot, soonest); slot < end; ++slot) show(picture, slot);
}

// A card's own keyer multiplies by alpha itself; a mixer behind the card takes the fill as it looks over black.
PixelBufferRef NMMOBDDLWriter::forCard(const PixelBufferRef& picture) const {
    if (!picture) return nullptr;
    const QSize size = settings_.videoFormat->dimensions;
    if (takesPicturesWithoutAlpha() && picture->size() == size && hasUsualMatrix(*picture)) // in one pass
        return convertedPixels(picture, settings_.pixelFormat());
    const auto fitted = centred(PixelBuffer::bgra(picture), size);
    if (fitted && settings_.keyingMode == DeckLinkKeyingModeInternal) return withStraightAlpha(fitted);
    return convertedPixels(fitted, settings_.pixelFormat());
}

void NMMOBDDLWriter::show(const PixelBufferRef& picture, int64_t slot) {
    const MediaTime time(slot * frameDuration_.value, frameDuration_.timescale);
    output_->schedule(SampleBuffer::video(picture, {frameDuration_, time}));
    nextSlot_ = slot + 1;
}

void NMMOBDDLWriter::close(CompletionHandler closed) {
    if (const auto cleared = output_ ? forCard(clearedPicture(settings_.videoFormat->dimensions)) : nullptr)
        show(cleared, std::max(nextSlot_, firstSlotFrom(output_->now()) + 1));
    output_.reset();
    closed({});
}

} // namespace vela
