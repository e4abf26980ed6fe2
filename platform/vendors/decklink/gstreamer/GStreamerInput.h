#pragma once

#include "platform/vendors/decklink/DeckLinkDriver.h"
#include "platform/vendors/decklink/gstreamer/CardPipeline.h"

namespace vela {

// Takes pictures and sound from a card's two source elements. Pictures are not copied.
class GStreamerInput : public DeckLinkInput {
public:
    // The elements with their properties; the second is empty without sound.
    static Result<std::unique_ptr<DeckLinkInput>> open(const QString& videoSource, const QString& audioSource,
                                                       const DeckLinkCaptureSettings& settings, Receiver receiver);
    Error failure() override { return pipeline_->failure(); }

private:
    GStreamerInput(DeckLinkCaptureSettings settings, Receiver receiver)
        : settings_(std::move(settings)), receiver_(std::move(receiver)) {}
    template <void (GStreamerInput::*take)(GstSample*) const> void listenTo(const char* sink);
    void takePicture(GstSample* sample) const;
    void takeSound(GstSample* sample) const;
    MediaTime hostTimeOf(const GstBuffer* buffer) const;

    const DeckLinkCaptureSettings settings_;
    const Receiver receiver_;
    GstElement* videoSink_ = nullptr;
    std::unique_ptr<CardPipeline> pipeline_; // last, so that its threads end first
};

} // namespace vela
