#include "platform/capture/x11/X11Connection.h"
#include "platform/capture/x11/X11Screens.h"

#include <span>
#include <thread>
#include <xcb/randr.h>

namespace vela {

static void flash(const X11Connection& x, xcb_randr_crtc_t crtc) {
    const auto gamma = x.ask(xcb_randr_get_crtc_gamma_reply, xcb_randr_get_crtc_gamma, crtc);
    if (!gamma) return;
    const auto setLevel = [&](double level) {
        const auto dimmed = [&](const uint16_t* curve) {
            std::vector<uint16_t> values(curve, curve + gamma->size);
            for (uint16_t& value : values) value = uint16_t(value * level);
            return values;
        };
        xcb_randr_set_crtc_gamma(x, crtc, gamma->size, dimmed(xcb_randr_get_crtc_gamma_red(gamma.get())).data(),
                                 dimmed(xcb_randr_get_crtc_gamma_green(gamma.get())).data(),
                                 dimmed(xcb_randr_get_crtc_gamma_blue(gamma.get())).data());
        xcb_flush(x);
        std::this_thread::sleep_for(std::chrono::milliseconds(16));
    };
    for (int turn = 0; turn < 2; ++turn)
        for (const double level : {0.85, 0.7, 0.5, 0.75, 0.85, 1.0}) setLevel(level);
}

void X11Screens::flashDisplay(uint32_t id) const {
    static std::mutex mutex; // a second flash would take the dimmed colours for the true ones
    std::lock_guard lock(mutex);
    const auto wanted = display(id);
    const X11Connection x;
    if (!wanted || !x.has(xcb_randr_id)) return;
    const auto resources =
        x.ask(xcb_randr_get_screen_resources_current_reply, xcb_randr_get_screen_resources_current, x.root());
    if (!resources) return;
    for (const auto crtc :
         std::span(xcb_randr_get_screen_resources_current_crtcs(resources.get()), resources->num_crtcs)) {
        const auto info = x.ask(xcb_randr_get_crtc_info_reply, xcb_randr_get_crtc_info, crtc, XCB_CURRENT_TIME);
        if (info && QRect(info->x, info->y, info->width, info->height) == wanted->frame) flash(x, crtc);
    }
}

} // namespace vela
