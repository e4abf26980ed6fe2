#include "extension/camera/PipeWirePort.h"

#include "platform/threads/HostClock.h"

#include <spa/param/video/format-utils.h>

namespace vela {

namespace {

struct LoopLock {
    explicit LoopLock(pw_thread_loop* loop) : loop(loop) { pw_thread_loop_lock(loop); }
    ~LoopLock() { pw_thread_loop_unlock(loop); }
    pw_thread_loop* const loop;
};

PipeWirePort& portOf(void* data) {
    return *static_cast<PipeWirePort*>(data);
}

} // namespace

// Only YUY2 is offered: browsers pass over the other formats, and all readers share one.
PipeWirePort::PipeWirePort(const HYVirtualCameraBase& camera) : size_(camera.size()) {
    const QByteArray name = "velaCast-" + camera.id.left(8).toUtf8(), title = camera.displayName.toUtf8();
    pw_properties* properties = pw_properties_new(PW_KEY_MEDIA_CLASS, "Video/Source", PW_KEY_MEDIA_ROLE, "Camera",
                                                  PW_KEY_NODE_NAME, name.constData(), PW_KEY_NODE_DESCRIPTION,
                                                  title.constData(), PW_KEY_NODE_NICK, title.constData(), nullptr);
    static const pw_stream_events events{.version = PW_VERSION_STREAM_EVENTS,
                                         .param_changed = [](void* data, uint32_t id, const spa_pod* parameter) {
                                             if (parameter && id == SPA_PARAM_Format) portOf(data).askForBuffers();
                                         }};
    uint8_t room[512];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(room, sizeof room);
    spa_video_info_raw format{.format = SPA_VIDEO_FORMAT_YUY2,
                              .size = {uint32_t(size_.width()), uint32_t(size_.height())},
                              .framerate = {uint32_t(camera.frameRate), 1}};
    if (node_.core()) watchLinks();
    node_.publish(title.constData(), properties, spa_format_video_raw_build(&builder, SPA_PARAM_EnumFormat, &format),
                  PW_STREAM_FLAG_DRIVER | PW_STREAM_FLAG_MAP_BUFFERS, events, this);
}

PipeWirePort::~PipeWirePort() {
    if (!registry_) return;
    const LoopLock lock(node_.loop());
    pw_proxy_destroy(reinterpret_cast<pw_proxy*>(registry_));
}

void PipeWirePort::askForBuffers() {
    uint8_t room[512];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(room, sizeof room);
    const int row = size_.width() * 2;
    const spa_pod* wanted[] = {
        static_cast<spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers, SPA_PARAM_BUFFERS_buffers,
            SPA_POD_CHOICE_RANGE_Int(8, 2, 16), SPA_PARAM_BUFFERS_blocks, SPA_POD_Int(1), SPA_PARAM_BUFFERS_size,
            SPA_POD_Int(row * size_.height()), SPA_PARAM_BUFFERS_stride, SPA_POD_Int(row))),
        static_cast<spa_pod*>(spa_pod_builder_add_object(&builder, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta,
                                                         SPA_PARAM_META_type, SPA_POD_Id(SPA_META_Header),
                                                         SPA_PARAM_META_size, SPA_POD_Int(sizeof(spa_meta_header))))};
    pw_stream_update_params(node_.stream(), wanted, std::size(wanted));
}

void PipeWirePort::watchLinks() {
    static const pw_registry_events events{
        .version = PW_VERSION_REGISTRY_EVENTS,
        .global =
            [](void* data, uint32_t id, uint32_t, const char* type, uint32_t, const spa_dict* properties) {
                PipeWirePort& port = portOf(data);
                if (!port.node_.stream() || !properties || qstrcmp(type, PW_TYPE_INTERFACE_Link) != 0) return;
                if (QByteArray::number(pw_stream_get_node_id(port.node_.stream())) ==
                    spa_dict_lookup(properties, PW_KEY_LINK_OUTPUT_NODE))
                    port.links_.insert(id);
                port.readers_ = int(port.links_.size());
            },
        .global_remove =
            [](void* data, uint32_t id) {
                portOf(data).links_.remove(id);
                portOf(data).readers_ = int(portOf(data).links_.size());
            }};
    registry_ = pw_core_get_registry(node_.core(), PW_VERSION_REGISTRY, 0);
    if (registry_) pw_registry_add_listener(registry_, &registryHook_, &events, this);
}

void PipeWirePort::send(const QByteArray& yuyv) {
    if (!isUsable()) return;
    const LoopLock lock(node_.loop());
    if (pw_stream_get_state(node_.stream(), nullptr) != PW_STREAM_STATE_STREAMING) return;
    if (pw_buffer* taken = pw_stream_dequeue_buffer(node_.stream())) { // else the readers hold them all
        const spa_data& data = taken->buffer->datas[0];
        const uint32_t size = data.data && data.maxsize >= yuyv.size() ? uint32_t(yuyv.size()) : 0;
        std::copy_n(yuyv.constData(), size, static_cast<char*>(data.data));
        *data.chunk = {.size = size, .stride = size_.width() * 2};
        if (void* header = spa_buffer_find_meta_data(taken->buffer, SPA_META_Header, sizeof(spa_meta_header)))
            *static_cast<spa_meta_header*>(header) = {.pts = int64_t(hostTime()), .seq = sequence_++};
        pw_stream_queue_buffer(node_.stream(), taken);
    }
    pw_stream_trigger_process(node_.stream());
}

} // namespace vela
