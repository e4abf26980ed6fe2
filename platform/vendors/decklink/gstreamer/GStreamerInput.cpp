#include "platform/vendors/decklink/gstreamer/GStreamerInput.h"

#include "platform/object/Try.h"
#include "platform/threads/HostClock.h"

#include <gst/app/gstappsink.h>
#include <gst/video/video.h>

namespace vela {

Result<std::unique_ptr<DeckLinkInput>> GStreamerInput::open(const QString& videoSource, const QString& audioSource,
                                                            const DeckLinkCaptureSettings& settings,
                                                            Receiver receiver) {
    const QString branch = QStringLiteral("%1 ! %2 ! appsink name=%3 sync=false async=false enable-last-sample=false ");
    QString description =
        branch.arg(videoSource, capsText(*DeckLinkMode::of(*settings.videoFormat)) + ",format=UYVY", "video");
    if (settings.audioFormat) description += branch.arg(audioSource, capsText(settings.audioFormat->audio), "audio");
    TRY(auto pipeline, CardPipeline::parse(description));

    std::unique_ptr<GStreamerInput> input(new GStreamerInput(settings, std::move(receiver)));
    input->pipeline_ = std::move(pipeline);
    input->videoSink_ = input->pipeline_->element("video");
    input->listenTo<&GStreamerInput::takePicture>("video");
    if (settings.audioFormat) input->listenTo<&GStreamerInput::takeSound>("audio");
    TRY(input->pipeline_->play());
    return std::unique_ptr<DeckLinkInput>(std::move(input));
}

template <void (GStreamerInput::*take)(GstSample*) const> void GStreamerInput::listenTo(const char* sink) {
    GstAppSinkCallbacks callbacks{};
    callbacks.new_sample = [](GstAppSink* from, gpointer input) {
        if (const GstPtr<GstSample> sample{gst_app_sink_pull_sample(from)})
            (static_cast<GStreamerInput*>(input)->*take)(sample.get());
        return GST_FLOW_OK;
    };
    gst_app_sink_set_callbacks(GST_APP_SINK(pipeline_->element(sink)), &callbacks, this, nullptr);
}

MediaTime GStreamerInput::hostTimeOf(const GstBuffer* buffer) const {
    return MediaTime::fromNanoseconds(
        GST_BUFFER_PTS_IS_VALID(buffer) ? gst_element_get_base_time(videoSink_) + buffer->pts : hostTime());
}

void GStreamerInput::takePicture(GstSample* sample) const {
    GstVideoInfo info;
    GstVideoFrame frame;
    GstBuffer* buffer = gst_sample_get_buffer(sample);
    if (!gst_video_info_from_caps(&info, gst_sample_get_caps(sample))) return;
    if (!gst_video_frame_map(&frame, &info, buffer, GST_MAP_READ)) return;
    const PixelBuffer::Plane plane{static_cast<uint8_t*>(frame.data[0]), info.width, info.height, frame.info.stride[0]};
    const auto picture = PixelBuffer::wrap({info.width, info.height}, PixelFormat::UYVY, {plane},
                                           [frame]() mutable { gst_video_frame_unmap(&frame); });
    if (!picture) return;
    const DeckLinkMode& mode = *DeckLinkMode::of(*settings_.videoFormat);
    picture->attachments.pixelAspect = mode.pixelAspect;
    picture->attachments.fieldCount = mode.fieldCount;
    picture->attachments.opaque = true;
    receiver_(SampleBuffer::video(picture, {mode.frameDuration, hostTimeOf(buffer)}));
}

void GStreamerInput::takeSound(GstSample* sample) const {
    GstBuffer* buffer = gst_sample_get_buffer(sample);
    const AudioStreamDescription& format = settings_.audioFormat->audio;
    const int frames = int(gst_buffer_get_size(buffer) / format.bytesPerFrame);
    QByteArray bytes(qsizetype(frames) * format.bytesPerFrame, Qt::Uninitialized);
    gst_buffer_extract(buffer, 0, bytes.data(), bytes.size());
    if (auto sound = SampleBuffer::audio(format, frames, std::move(bytes), hostTimeOf(buffer))) receiver_(sound);
}

} // namespace vela
