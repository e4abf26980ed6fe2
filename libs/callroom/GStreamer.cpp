#include "libs/callroom/GStreamer.h"

#include <gst/video/video.h>

namespace vela {

namespace {

GstPtr<GstSample> sampleOf(GstBuffer* buffer, GstCaps* caps, GstClockTime time) {
    GST_BUFFER_PTS(buffer) = time;
    GstPtr<GstSample> sample(gst_sample_new(buffer, caps, nullptr, nullptr));
    gst_buffer_unref(buffer);
    gst_caps_unref(caps);
    return sample;
}

template <class T> void deleteAs(void* pointer) {
    delete static_cast<T*>(pointer);
}

} // namespace

Result<void> startGStreamer() {
    static const QStringList missing = [] {
        if (!gst_init_check(nullptr, nullptr, nullptr)) return QStringList{"core"};
        QStringList names;
        for (const char* name : {"webrtcbin", "nicesrc", "dtlssrtpenc", "srtpenc", "rtpbin", "vp8enc", "opusenc"})
            if (!GstPtr<GstElementFactory>(gst_element_factory_find(name))) names.append(name);
        return names;
    }();
    if (missing.isEmpty()) return {};
    return Error::describing(QStringLiteral("com.nemba.velacast.calls"), 2,
                             "Calls need parts of GStreamer that are not installed: " + missing.join(", ") + '.');
}

GstPtr<GstPromise> promiseFor(std::function<void(const GstStructure*)> handler) {
    using Handler = decltype(handler);
    const auto changed = [](GstPromise* promise, void* data) {
        const bool isReplied = gst_promise_wait(promise) == GST_PROMISE_RESULT_REPLIED;
        (*static_cast<Handler*>(data))(isReplied ? gst_promise_get_reply(promise) : nullptr);
    };
    return GstPtr<GstPromise>(
        gst_promise_new_with_change_func(changed, new Handler(std::move(handler)), deleteAs<Handler>));
}

GstPtr<GstSample> sampleOfPicture(const PixelBufferRef& picture, GstClockTime time) {
    const gsize size = gsize(picture->bytesPerRow()) * picture->height();
    GstBuffer* buffer =
        gst_buffer_new_wrapped_full(GST_MEMORY_FLAG_READONLY, const_cast<uint8_t*>(picture->bytes()), size, 0, size,
                                    new PixelBufferRef(picture), deleteAs<PixelBufferRef>);
    gsize offsets[GST_VIDEO_MAX_PLANES] = {};
    gint strides[GST_VIDEO_MAX_PLANES] = {picture->bytesPerRow()};
    gst_buffer_add_video_meta_full(buffer, GST_VIDEO_FRAME_FLAG_NONE, GST_VIDEO_FORMAT_BGRx, picture->width(),
                                   picture->height(), 1, offsets, strides);
    return sampleOf(buffer,
                    gst_caps_new_simple("video/x-raw", "format", G_TYPE_STRING, "BGRx", "width", G_TYPE_INT,
                                        picture->width(), "height", G_TYPE_INT, picture->height(), "framerate",
                                        GST_TYPE_FRACTION, 30, 1, "pixel-aspect-ratio", GST_TYPE_FRACTION, 1, 1,
                                        nullptr),
                    time);
}

GstPtr<GstSample> sampleOfSound(const SampleBuffer& sound, GstClockTime time) {
    const AudioStreamDescription& format = sound.format->audio;
    return sampleOf(gst_buffer_new_memdup(sound.data.constData(), sound.data.size()),
                    gst_caps_new_simple("audio/x-raw", "format", G_TYPE_STRING, "F32LE", "layout", G_TYPE_STRING,
                                        "interleaved", "rate", G_TYPE_INT, int(format.sampleRate), "channels",
                                        G_TYPE_INT, int(format.channelsPerFrame), nullptr),
                    time);
}

PixelBufferRef pictureOfSample(GstSample* sample) {
    GstVideoInfo info;
    if (!gst_video_info_from_caps(&info, gst_sample_get_caps(sample))) return nullptr;
    if (GST_VIDEO_INFO_FORMAT(&info) != GST_VIDEO_FORMAT_NV12) return nullptr;
    const auto picture = PixelBuffer::create({info.width, info.height}, PixelFormat::NV12);
    GstVideoFrame frame;
    if (!picture || !gst_video_frame_map(&frame, &info, gst_sample_get_buffer(sample), GST_MAP_READ)) return nullptr;
    for (int index = 0; index < picture->planeCount(); ++index) {
        const PixelBuffer::Plane& plane = picture->plane(index);
        const auto* from = static_cast<const uint8_t*>(GST_VIDEO_FRAME_PLANE_DATA(&frame, index));
        const int stride = GST_VIDEO_FRAME_PLANE_STRIDE(&frame, index);
        for (size_t y = 0; y < size_t(plane.height); ++y)
            memcpy(plane.data + y * plane.bytesPerRow, from + y * stride, std::min(stride, plane.bytesPerRow));
    }
    gst_video_frame_unmap(&frame);
    picture->attachments.yCbCrMatrix = QStringLiteral("601"); // as all VP8
    picture->attachments.opaque = true;
    return picture;
}

std::shared_ptr<SampleBuffer> soundOfSample(GstSample* sample, MediaTime time) {
    GstBuffer* buffer = gst_sample_get_buffer(sample);
    QByteArray bytes(qsizetype(gst_buffer_get_size(buffer)), Qt::Uninitialized);
    gst_buffer_extract(buffer, 0, bytes.data(), bytes.size());
    const auto format = AudioStreamDescription::interleaved(callSampleRate, 2, 32, true);
    const int frames = int(bytes.size() / format.bytesPerFrame);
    return frames > 0 ? SampleBuffer::audio(format, frames, std::move(bytes), time) : nullptr;
}

} // namespace vela
