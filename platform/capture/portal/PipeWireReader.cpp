#include "platform/capture/portal/PipeWireReader.h"

#include "platform/capture/ScreenCapturing.h"
#include "platform/frames/PixelConversion.h"

#include <fcntl.h>
#include <spa/param/video/format-utils.h>

namespace vela {

namespace {

Error sharingEnded(const char* reason = nullptr) {
    const QString text = QStringLiteral("The desktop has stopped sharing");
    return captureError(CaptureFault::Missing, reason ? text + ": " + QString::fromUtf8(reason) : text + '.');
}

bool hasPicture(const spa_buffer& buffer) {
    const spa_data* data = buffer.datas;
    return buffer.n_datas > 0 && data->data && data->chunk->size > 0 &&
           !(data->chunk->flags & SPA_CHUNK_FLAG_CORRUPTED);
}

// A window's picture lies in a buffer as large as the display.
QRect contentOf(const spa_buffer& buffer, const QRect& whole) {
    const auto* crop =
        static_cast<spa_meta_region*>(spa_buffer_find_meta_data(&buffer, SPA_META_VideoCrop, sizeof(spa_meta_region)));
    if (!crop || !spa_meta_region_is_valid(crop)) return whole;
    const auto& [position, size] = crop->region;
    return whole & QRect(position.x, position.y, int(size.width), int(size.height));
}

} // namespace

PipeWireReader::PipeWireReader(CaptureRun& run, int descriptor, uint32_t node, const QRect& area)
    : run_(run), area_(area) {
    preparePipeWire();
    loop_ = pw_loop_new(nullptr);
    if (loop_) pw_loop_enter(loop_);
    context_ = makePipeWireContext(loop_);
    if (context_ && descriptor >= 0)
        core_ = pw_context_connect_fd(context_.get(), fcntl(descriptor, F_DUPFD_CLOEXEC, 0), nullptr, 0);
    if (core_)
        stream_ = pw_stream_new(core_, "velaCast",
                                pw_properties_new(PW_KEY_MEDIA_TYPE, "Video", PW_KEY_MEDIA_CATEGORY, "Capture",
                                                  PW_KEY_MEDIA_ROLE, "Screen", nullptr));
    if (stream_)
        connect(node);
    else
        error_ = captureError(CaptureFault::Failed, QStringLiteral("PipeWire can't be reached."));
}

// PipeWire's own thread leaves each picture to the thread that is in the loop. While none is, it calls the listener by
// itself, in the midst of the stream's end. So the loop is left only afterwards, and has run all calls for the stream.
PipeWireReader::~PipeWireReader() {
    if (stream_) {
        spa_hook_remove(&listener_);
        pw_stream_disconnect(stream_);
        pw_loop_iterate(loop_, 0);
        pw_stream_destroy(stream_);
    }
    if (loop_) pw_loop_leave(loop_);
    if (core_) pw_core_disconnect(core_);
    context_.reset();
    if (loop_) pw_loop_destroy(loop_);
}

void PipeWireReader::connect(uint32_t node) {
    static const pw_stream_events events{
        .version = PW_VERSION_STREAM_EVENTS,
        .state_changed =
            [](void* self, pw_stream_state, pw_stream_state state, const char* reason) {
                if (state == PW_STREAM_STATE_ERROR || state == PW_STREAM_STATE_UNCONNECTED)
                    static_cast<PipeWireReader*>(self)->error_ = sharingEnded(reason);
            },
        .param_changed =
            [](void* self, uint32_t id, const spa_pod* value) {
                if (id == SPA_PARAM_Format) static_cast<PipeWireReader*>(self)->takeFormat(value);
            },
        .process = [](void* self) { static_cast<PipeWireReader*>(self)->takeBuffers(); }};
    pw_stream_add_listener(stream_, &listener_, &events, this);

    uint8_t memory[1024];
    spa_pod_builder builder{memory, sizeof memory};
    const spa_pod* format = wish(builder);
    const auto flags = PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_MAP_BUFFERS | PW_STREAM_FLAG_DONT_RECONNECT;
    if (pw_stream_connect(stream_, PW_DIRECTION_INPUT, node, pw_stream_flags(flags), &format, 1) < 0)
        error_ = sharingEnded();
}

// A desktop leaves out each picture of its screen that comes earlier than was asked for. Asked for 60 a second, it
// would send 48 of 144, and of 75 every other one.
const spa_pod* PipeWireReader::wish(spa_pod_builder& builder) {
    const spa_rectangle usual{1920, 1080}, least{1, 1}, most{16384, 16384};
    const spa_fraction variable{0, 1}, fastest{100, 1};
    return static_cast<const spa_pod*>(spa_pod_builder_add_object(
        &builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat,     //
        SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),     //
        SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw), //
        SPA_FORMAT_VIDEO_format,
        SPA_POD_CHOICE_ENUM_Id(5, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRA,
                               SPA_VIDEO_FORMAT_RGBx, SPA_VIDEO_FORMAT_RGBA),
        SPA_FORMAT_VIDEO_size, SPA_POD_CHOICE_RANGE_Rectangle(&usual, &least, &most),              //
        SPA_FORMAT_VIDEO_framerate, SPA_POD_CHOICE_RANGE_Fraction(&variable, &variable, &fastest), //
        SPA_FORMAT_VIDEO_maxFramerate, SPA_POD_CHOICE_RANGE_Fraction(&fastest, &variable, &fastest)));
}

void PipeWireReader::takeFormat(const spa_pod* format) {
    lostFormat_.reset();
    if (!format && format_.size.width > 0) lostFormat_ = Clock::now();
    if (!format || spa_format_video_raw_parse(format, &format_) < 0) return;
    uint8_t memory[1024];
    spa_pod_builder builder{memory, sizeof memory};
    const spa_pod* wishes[] = {
        static_cast<spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers, //
            SPA_PARAM_BUFFERS_dataType, SPA_POD_CHOICE_FLAGS_Int(1 << SPA_DATA_MemFd | 1 << SPA_DATA_MemPtr))),
        static_cast<spa_pod*>(spa_pod_builder_add_object(&builder, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, //
                                                         SPA_PARAM_META_type, SPA_POD_Id(SPA_META_VideoCrop), //
                                                         SPA_PARAM_META_size, SPA_POD_Int(sizeof(spa_meta_region))))};
    pw_stream_update_params(stream_, wishes, 2);
}

void PipeWireReader::takeBuffers() {
    pw_buffer* newest = nullptr;
    while (pw_buffer* buffer = pw_stream_dequeue_buffer(stream_)) {
        if (hasPicture(*buffer->buffer)) std::swap(newest, buffer);
        if (buffer) pw_stream_queue_buffer(stream_, buffer);
    }
    if (!newest) return;
    deliver(*newest->buffer);
    pw_stream_queue_buffer(stream_, newest);
}

void PipeWireReader::deliver(const spa_buffer& buffer) {
    const spa_data& data = buffer.datas[0];
    const QRect whole(0, 0, int(format_.size.width), int(format_.size.height)), content = contentOf(buffer, whole);
    const int stride = data.chunk->stride ? data.chunk->stride : whole.width() * 4;
    if (stride < whole.width() * 4 || data.chunk->offset + int64_t(stride) * whole.height() > data.maxsize)
        return run_.reportBrokenPicture();
    const auto area = requestedArea(area_, content.size());
    if (!area) return void(error_ = area.error());

    const QPoint corner = content.topLeft() + area->topLeft();
    auto* first =
        static_cast<uint8_t*>(data.data) + data.chunk->offset + ptrdiff_t(corner.y()) * stride + corner.x() * 4;
    const bool isRedFirst = format_.format == SPA_VIDEO_FORMAT_RGBx || format_.format == SPA_VIDEO_FORMAT_RGBA;
    const auto view = PixelBuffer::wrap(area->size(), isRedFirst ? PixelFormat::RGBA : PixelFormat::BGRX,
                                        {{first, area->width(), area->height(), stride}}, {});
    const auto picture = PixelBuffer::create(area->size(), isRedFirst ? PixelFormat::BGRX : PixelFormat::BGRA);
    if (!view || !picture) return;
    const uint64_t time = hostTime();
    convertPixels(*view, *picture);
    run_.deliver(picture, time);
}

Result<void> PipeWireReader::read(const std::function<bool()>& hasClosed) {
    if (error_) return error_;
    while (run_.alarm().wait(pw_loop_get_fd(loop_), Seconds(0.5)) != Alarm::Rung) {
        pw_loop_iterate(loop_, 0);
        if (error_) return error_;
        // WirePlumber 0.5 tells nothing else when the node goes. A new size takes the format away for a moment only.
        const bool hasGone = lostFormat_ && Clock::now() - *lostFormat_ > Seconds(2);
        if (hasGone || hasClosed()) return sharingEnded();
    }
    return {};
}

} // namespace vela
