#include "platform/capture/x11/X11Grabber.h"

#include "platform/data/FileDescriptor.h"

#include <sys/mman.h>
#include <unistd.h>
#include <xcb/damage.h>
#include <xcb/shm.h>

namespace vela {

struct X11Grabber::Memory {
    ~Memory() { munmap(data, size); }
    uint8_t* const data;
    const size_t size;
    std::atomic<bool> isLent = false;
};

X11Grabber::X11Grabber(const X11Connection& x, xcb_window_t window) : x_(x) {
    if (!x.has(xcb_shm_id) || !x.has(xcb_damage_id)) return;
    x.ask(xcb_damage_query_version_reply, xcb_damage_query_version, 1, 1);
    damageEvent_ = xcb_get_extension_data(x, &xcb_damage_id)->first_event + XCB_DAMAGE_NOTIFY;
    watch({window});
    const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_change_window_attributes(x, window, XCB_CW_EVENT_MASK, &events);
}

void X11Grabber::watch(const std::vector<xcb_window_t>& windows) {
    std::erase_if(damages_, [&](const auto& known) {
        if (std::ranges::count(windows, known.first)) return false;
        xcb_damage_destroy(x_, known.second);
        return true;
    });
    for (const xcb_window_t window : windows) {
        const auto [known, isNew] = damages_.try_emplace(window, XCB_NONE);
        if (!isNew) continue;
        known->second = xcb_generate_id(x_);
        xcb_damage_create(x_, known->second, window, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    }
}

X11Grabber::News X11Grabber::news() {
    std::set<xcb_window_t> rearranged;
    while (X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
        if (event->response_type == 0) continue; // an error of a request that met a window on its way out
        isDamaged_ = true;
        if (event->response_type != damageEvent_) // all others that were asked for begin with the window
            rearranged.insert(reinterpret_cast<const xcb_property_notify_event_t&>(*event).window);
    }
    if (isDamaged_) // so that they report what is drawn from now on
        for (const auto& [window, damage] : damages_) xcb_damage_subtract(x_, damage, XCB_NONE, XCB_NONE);
    return {isDamaged_, !rearranged.empty(), std::move(rearranged)};
}

const X11Grabber::Segment* X11Grabber::freeSegment(size_t bytes) {
    constexpr int mostIdle = 3;
    int idle = 0;
    std::erase_if(segments_, [&](const Segment& segment) {
        if (segment.memory->size == bytes && (segment.memory->isLent || ++idle <= mostIdle)) return false;
        xcb_shm_detach(x_, segment.id);
        return true;
    });
    for (auto& segment : segments_)
        if (!segment.memory->isLent) return &segment;

    FileDescriptor file(memfd_create("screen", MFD_CLOEXEC));
    if (file < 0 || ftruncate(file, off_t(bytes)) < 0) return nullptr;
    void* data = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (data == MAP_FAILED) return nullptr;
    segments_.push_back({xcb_generate_id(x_), std::make_shared<Memory>(static_cast<uint8_t*>(data), bytes)});
    xcb_shm_attach_fd(x_, segments_.back().id, file.release(), false);
    return &segments_.back();
}

std::shared_ptr<PixelBuffer> X11Grabber::grab(xcb_drawable_t drawable, const QRect& area) {
    const size_t bytes = size_t(area.width()) * size_t(area.height()) * 4;
    const Segment* segment = freeSegment(bytes);
    if (!segment) return nullptr;
    const auto reply =
        x_.ask(xcb_shm_get_image_reply, xcb_shm_get_image, drawable, int16_t(area.x()), int16_t(area.y()),
               uint16_t(area.width()), uint16_t(area.height()), ~0u, XCB_IMAGE_FORMAT_Z_PIXMAP, segment->id, 0);
    if (!reply || reply->size != bytes || (reply->depth != 24 && reply->depth != 32)) return nullptr;
    isDamaged_ = false;
    const auto memory = segment->memory;
    memory->isLent = true;
    return PixelBuffer::wrap(area.size(), PixelFormat::BGRX,
                             {{memory->data, area.width(), area.height(), area.width() * 4}},
                             [memory] { memory->isLent = false; });
}

} // namespace vela
