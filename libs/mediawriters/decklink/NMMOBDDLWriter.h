#pragma once

#include "libs/mediawriters/QueuedWriter.h"
#include "platform/vendors/decklink/DeckLinkDevice.h"

namespace vela {

class CardSound;

// Plays out on a card, in the formats and with the keying that are active on it when the writer is made. Pictures are
// repeated or left out to make the card's rate; one of another size stands in the middle, on black or cropped.
class NMMOBDDLWriter : public QueuedWriter {
public:
    explicit NMMOBDDLWriter(const Ref<DeckLinkDevice>& device);
    ~NMMOBDDLWriter() override;

    // Before the start. With it, all is played at its time stamp, `lead` after the first sample came; a picture that
    // misses its time is dropped. Without it, each picture is shown as soon as the card can.
    void setDoScheduledPlayback(bool isScheduled) { isScheduled_ = isScheduled; }
    static constexpr double lead = 0.12; // s; sound comes later than its picture

    bool takesPicturesWithoutAlpha() const override { return settings_.keyingMode == DeckLinkKeyingModeNone; }

private:
    void open(CompletionHandler opened) override;
    void take(const SampleBufferRef& sample) override;
    void close(CompletionHandler closed) override;

    void takePicture(const SampleBuffer& sample);
    PixelBufferRef forCard(const PixelBufferRef& picture) const;
    void show(const PixelBufferRef& picture, int64_t slot);
    int64_t firstSlotFrom(double seconds) const;

    const Ref<DeckLinkDevice> device_;
    const DeckLinkPlaybackSettings settings_;
    bool isScheduled_ = false;

    // The rest belongs to the queue. Slots are the card's frames, counted from its opening.
    std::unique_ptr<DeckLinkOutput> output_;
    std::unique_ptr<CardSound> sound_;
    MediaTime frameDuration_;
    std::optional<double> zero_; // the card's time of the samples' 0: the beginning of a slot
    int64_t nextSlot_ = 0;
};

} // namespace vela
