#include "platform/capture/x11/X11Connection.h"

#include <cstring>

namespace vela {

X11Connection::X11Connection() {
    int number = 0;
    connection_ = xcb_connect(nullptr, &number);
    if (!isOpen()) return;
    for (auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection_)); screens.rem; xcb_screen_next(&screens))
        if (number-- == 0) root_ = screens.data->root;
}

bool X11Connection::has(xcb_extension_t& extension) const {
    const auto* data = xcb_get_extension_data(connection_, &extension);
    return data && data->present;
}

xcb_atom_t X11Connection::atom(const char* name) const {
    const auto reply = ask(xcb_intern_atom_reply, xcb_intern_atom, false, uint16_t(std::strlen(name)), name);
    return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
}

QByteArray X11Connection::bytes(xcb_window_t window, xcb_atom_t property) const {
    constexpr uint32_t mostWords = 1 << 20;
    const auto reply =
        ask(xcb_get_property_reply, xcb_get_property, false, window, property, XCB_ATOM_ANY, 0, mostWords);
    if (!reply) return {};
    return {static_cast<const char*>(xcb_get_property_value(reply.get())), xcb_get_property_value_length(reply.get())};
}

QList<uint32_t> X11Connection::numbers(xcb_window_t window, xcb_atom_t property) const {
    const QByteArray value = bytes(window, property);
    const auto* first = reinterpret_cast<const uint32_t*>(value.constData());
    return {first, first + value.size() / 4};
}

} // namespace vela
