#include "platform/vendors/decklink/gstreamer/GStreamerOutput.h"

#include "platform/object/Try.h"
#include "platform/threads/HostClock.h"

#include <gst/app/gstappsrc.h>

namespace vela {

namespace {

GstBuffer* bufferAround(const SampleBufferRef& sample, const void* bytes, size_t size) {
    return gst_buffer_new_wrapped_full(GST_MEMORY_FLAG_READONLY, const_cast<void*>(bytes), size, 0, size,
                                       new SampleBufferRef(sample),
                                       [](gpointer held) { delete static_cast<SampleBufferRef*>(held); });
}

// Cards take rows without padding.
GstBuffer* pictureBuffer(const SampleBufferRef& sample) {
    const PixelBuffer& picture = *sample->image;
    const size_t rowBytes = size_t(picture.width()) * (picture.format() == PixelFormat::UYVY ? 2 : 4);
    const size_t size = rowBytes * picture.height();
    if (rowBytes == size_t(picture.bytesPerRow())) return bufferAround(sample, picture.bytes(), size);
    GstBuffer* buffer = gst_buffer_new_allocate(nullptr, size, nullptr);
    for (int y = 0; y < picture.height(); ++y) gst_buffer_fill(buffer, y * rowBytes, picture.row(y), rowBytes);
    return buffer;
}

GstClockTime clockTime(const MediaTime& time) {
    return gst_util_uint64_scale_round(time.value, GST_SECOND, time.timescale);
}

} // namespace

Result<std::unique_ptr<DeckLinkOutput>> GStreamerOutput::open(const QString& videoSink, const QString& audioSink,
                                                              const DeckLinkPlaybackSettings& settings) {
    // A card that hangs loses what is older than two seconds.
    const QString branch = QStringLiteral("appsrc name=%1 is-live=true format=time max-bytes=0 max-time=2000000000 "
                                          "leaky-type=downstream ! %2 name=%1Sink ");
    TRY(auto parsed, CardPipeline::parse(branch.arg("video", videoSink) +
                                         (settings.audioFormat ? branch.arg("audio", audioSink) : QString())));
    CardPipeline& pipeline = *parsed;

    const auto pictures = videoCapsFor(pipeline.element("videoSink"), settings);
    if (!pictures)
        return deckLinkError(QStringLiteral("The card does not play %1.").arg(formatName(settings.videoFormat)));
    gst_app_src_set_caps(GST_APP_SRC(pipeline.element("video")), pictures.get());
    if (settings.audioFormat)
        gst_app_src_set_caps(GST_APP_SRC(pipeline.element("audio")),
                             capsFromText(capsText(settings.audioFormat->audio)).get());
    TRY(pipeline.play());
    return std::unique_ptr<DeckLinkOutput>(new GStreamerOutput(std::move(parsed)));
}

GstPtr<GstCaps> GStreamerOutput::videoCapsFor(GstElement* sink, const DeckLinkPlaybackSettings& settings) {
    const auto ours = capsFromText(capsText(*DeckLinkMode::of(*settings.videoFormat)) +
                                   (settings.pixelFormat() == PixelFormat::UYVY ? ",format=UYVY" : ",format=BGRA"));
    const GstPtr<GstPad> pad(gst_element_get_static_pad(sink, "sink"));
    GstPtr<GstCaps> common(gst_pad_query_caps(pad.get(), ours.get()));
    return GstPtr<GstCaps>(gst_caps_is_empty(common.get()) ? nullptr : gst_caps_fixate(common.release()));
}

GStreamerOutput::GStreamerOutput(std::unique_ptr<CardPipeline> pipeline)
    : pipeline_(std::move(pipeline)), video_(pipeline_->element("video")), audio_(pipeline_->element("audio")) {}

GStreamerOutput::~GStreamerOutput() {
    for (GstElement* source : {video_, audio_})
        if (source) gst_app_src_end_of_stream(GST_APP_SRC(source));
    pipeline_->waitForEndOfStream(2 * GST_SECOND);
}

double GStreamerOutput::now() const {
    return double(int64_t(hostTime() - pipeline_->baseTime())) / 1e9;
}

void GStreamerOutput::schedule(const SampleBufferRef& sample) {
    const bool isPicture = sample->mediaType() == MediaType::Video;
    if (!isPicture && !audio_) return;
    GstBuffer* buffer =
        isPicture ? pictureBuffer(sample) : bufferAround(sample, sample->data.constData(), sample->data.size());
    buffer->pts = clockTime(sample->presentationTime());
    buffer->duration = clockTime(isPicture ? sample->duration() : MediaTime(sample->sampleCount, DeckLinkSampleRate));
    gst_app_src_push_buffer(GST_APP_SRC(isPicture ? video_ : audio_), buffer);
}

} // namespace vela
