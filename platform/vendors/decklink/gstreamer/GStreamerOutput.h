#pragma once

#include "platform/vendors/decklink/DeckLinkDriver.h"
#include "platform/vendors/decklink/gstreamer/CardPipeline.h"

namespace vela {

// Hands pictures and sound to a card's two sink elements.
class GStreamerOutput : public DeckLinkOutput {
public:
    // The elements with their properties; the second is empty without sound.
    static Result<std::unique_ptr<DeckLinkOutput>> open(const QString& videoSink, const QString& audioSink,
                                                        const DeckLinkPlaybackSettings& settings);
    // Our pictures, with whatever else that sink wants to hear about them. Null when it does not take them.
    static GstPtr<GstCaps> videoCapsFor(GstElement* sink, const DeckLinkPlaybackSettings& settings);
    ~GStreamerOutput() override;

    double now() const override;
    void schedule(const SampleBufferRef& sample) override;
    Error failure() override { return pipeline_->failure(); }

private:
    explicit GStreamerOutput(std::unique_ptr<CardPipeline> pipeline);

    const std::unique_ptr<CardPipeline> pipeline_;
    GstElement *const video_, *const audio_; // the second may be null
};

} // namespace vela
