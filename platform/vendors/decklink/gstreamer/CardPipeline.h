#pragma once

#include "platform/object/Result.h"
#include "platform/vendors/decklink/DeckLinkFormats.h"
#include "platform/vendors/gstreamer/GstPtr.h"

namespace vela {

// As GStreamer writes them: size, rate and scan of a mode; the layout of sound.
QString capsText(const DeckLinkMode& mode);
QString capsText(const AudioStreamDescription& sound);
GstPtr<GstCaps> capsFromText(const QString& text);

// A pipeline around a card's elements. It runs by the host's clock, against which they measure the card's.
class CardPipeline {
public:
    // Elements, properties and values that GStreamer does not know are an error.
    static Result<std::unique_ptr<CardPipeline>> parse(const QString& description);
    ~CardPipeline();

    // Null when there is none of that name. It lives as long as the pipeline.
    GstElement* element(const char* name) const;
    Result<void> play();
    // The host time of its time 0, once it plays.
    uint64_t baseTime() const { return gst_element_get_base_time(pipeline_.get()); }
    // To be asked now and then: it also works off the pipeline's messages.
    Error failure();
    void waitForEndOfStream(GstClockTime timeout);

private:
    explicit CardPipeline(GstPtr<GstElement> pipeline);

    const GstPtr<GstElement> pipeline_;
    const GstPtr<GstBus> bus_;
    Error failure_;
};

} // namespace vela
