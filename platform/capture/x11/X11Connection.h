#pragma once

#include <QByteArray>
#include <QList>
#include <cstdlib>
#include <memory>
#include <vector>
#include <xcb/xcb.h>

namespace vela {

struct X11ReplyDeleter {
    void operator()(void* reply) const { std::free(reply); }
};
template <typename T> using X11Reply = std::unique_ptr<T, X11ReplyDeleter>;

// A connection of our own to the display that DISPLAY names, so that neither it nor the toolkit waits for the other.
// Without a display every request answers nothing.
class X11Connection {
public:
    X11Connection();
    ~X11Connection() { xcb_disconnect(connection_); }
    X11Connection(const X11Connection&) = delete;

    operator xcb_connection_t*() const { return connection_; }
    bool isOpen() const { return !xcb_connection_has_error(connection_); }
    bool has(xcb_extension_t& extension) const;
    xcb_window_t root() const { return root_; }

    // Sends the request and waits for its reply; null after an error.
    template <typename Reply, typename Cookie, typename... Parameters>
    X11Reply<Reply> ask(Reply* (*receive)(xcb_connection_t*, Cookie, xcb_generic_error_t**),
                        Cookie (*send)(xcb_connection_t*, Parameters...),
                        std::type_identity_t<Parameters>... arguments) const {
        return X11Reply<Reply>(receive(connection_, send(connection_, arguments...), nullptr));
    }

    // Sends the request for each of them before it waits for the first reply.
    template <typename Reply, typename Cookie>
    std::vector<X11Reply<Reply>> askEach(Reply* (*receive)(xcb_connection_t*, Cookie, xcb_generic_error_t**),
                                         Cookie (*send)(xcb_connection_t*, uint32_t),
                                         const std::vector<uint32_t>& resources) const {
        std::vector<Cookie> questions;
        for (const uint32_t each : resources) questions.push_back(send(connection_, each));
        std::vector<X11Reply<Reply>> replies;
        for (const Cookie& question : questions) replies.emplace_back(receive(connection_, question, nullptr));
        return replies;
    }

    xcb_atom_t atom(const char* name) const;
    // Empty when the window has no such property.
    QByteArray bytes(xcb_window_t window, xcb_atom_t property) const;
    QList<uint32_t> numbers(xcb_window_t window, xcb_atom_t property) const;

private:
    xcb_connection_t* connection_;
    xcb_window_t root_ = XCB_NONE;
};

} // namespace vela
