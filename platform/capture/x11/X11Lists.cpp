#include "platform/capture/x11/X11Lists.h"

#include <QCryptographicHash>
#include <QtEndian>
#include <xcb/randr.h>

namespace vela {

namespace {

DisplayInfo displayNamed(const QString& name, const QRect& frame) {
    const QByteArray digest = QCryptographicHash::hash(name.toUtf8(), QCryptographicHash::Sha1);
    return {qFromBigEndian<uint32_t>(digest.constData()) >> 1 | 1, name, frame};
}

QString nameOf(const X11Connection& x, xcb_atom_t atom) {
    const auto reply = x.ask(xcb_get_atom_name_reply, xcb_get_atom_name, atom);
    return reply ? QString::fromUtf8(xcb_get_atom_name_name(reply.get()), reply->name_len) : QString();
}

// From back to front.
QList<uint32_t> programWindows(const X11Connection& x) {
    if (auto managed = x.numbers(x.root(), x.atom("_NET_CLIENT_LIST_STACKING")); !managed.isEmpty()) return managed;
    const auto tree = x.ask(xcb_query_tree_reply, xcb_query_tree, x.root());
    if (!tree) return {};
    const xcb_window_t* children = xcb_query_tree_children(tree.get());
    return {children, children + tree->children_len};
}

// None unless it is on screen.
std::optional<QRect> boundsOf(const X11Connection& x, xcb_window_t window) {
    const auto state = x.ask(xcb_get_window_attributes_reply, xcb_get_window_attributes, window);
    if (!state || state->map_state != XCB_MAP_STATE_VIEWABLE || state->override_redirect) return std::nullopt;
    const auto size = x.ask(xcb_get_geometry_reply, xcb_get_geometry, window);
    const auto place = x.ask(xcb_translate_coordinates_reply, xcb_translate_coordinates, window, x.root(), 0, 0);
    if (!size || !place) return std::nullopt;
    return QRect(place->dst_x, place->dst_y, size->width, size->height);
}

} // namespace

QList<DisplayInfo> readDisplays(const X11Connection& x) {
    QList<DisplayInfo> displays;
    if (x.has(xcb_randr_id)) {
        x.ask(xcb_randr_query_version_reply, xcb_randr_query_version, 1, 5);
        const auto reply = x.ask(xcb_randr_get_monitors_reply, xcb_randr_get_monitors, x.root(), true);
        auto monitors =
            reply ? xcb_randr_get_monitors_monitors_iterator(reply.get()) : xcb_randr_monitor_info_iterator_t{};
        for (; monitors.rem; xcb_randr_monitor_info_next(&monitors)) {
            const auto& monitor = *monitors.data;
            displays.insert(
                monitor.primary ? 0 : displays.size(),
                displayNamed(nameOf(x, monitor.name), {monitor.x, monitor.y, monitor.width, monitor.height}));
        }
    }
    if (const auto whole = boundsOf(x, x.root()); whole && displays.isEmpty())
        displays += displayNamed(QStringLiteral("Screen"), *whole);
    return displays;
}

QList<WindowInfo> readWindows(const X11Connection& x) {
    const xcb_atom_t type = x.atom("_NET_WM_WINDOW_TYPE"), desktop = x.atom("_NET_WM_WINDOW_TYPE_DESKTOP"),
                     panel = x.atom("_NET_WM_WINDOW_TYPE_DOCK"), name = x.atom("_NET_WM_NAME"),
                     process = x.atom("_NET_WM_PID");
    QList<WindowInfo> windows;
    for (xcb_window_t window : programWindows(x)) {
        const auto bounds = boundsOf(x, window);
        if (const auto types = x.numbers(window, type); !bounds || types.contains(desktop) || types.contains(panel))
            continue;
        const QByteArray owner = x.bytes(window, XCB_ATOM_WM_CLASS).split('\0').value(1), title = x.bytes(window, name);
        windows.prepend(
            {window, QString::fromUtf8(owner),
             title.isEmpty() ? QString::fromLatin1(x.bytes(window, XCB_ATOM_WM_NAME)) : QString::fromUtf8(title),
             int(x.numbers(window, process).value(0)), *bounds});
    }
    return windows;
}

// The property holds icon after icon: width, height, pixels.
QImage readWindowIcon(const X11Connection& x, xcb_window_t window, int side) {
    const auto words = x.numbers(window, x.atom("_NET_WM_ICON"));
    QImage best;
    for (qsizetype at = 0; at + 2 < words.size();) {
        const uint64_t width = words[at], height = words[at + 1];
        at += 2;
        if (!width || !height || width * height > uint64_t(words.size() - at)) break;
        const QImage icon(reinterpret_cast<const uchar*>(&words[at]), int(width), int(height), QImage::Format_ARGB32);
        if (best.width() < side ? icon.width() > best.width() : icon.width() >= side && icon.width() < best.width())
            best = icon;
        at += qsizetype(width * height);
    }
    return best.copy();
}

} // namespace vela
