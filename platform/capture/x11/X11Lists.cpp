#include "platform/capture/x11/X11Lists.h"

#include "platform/data/MachineStart.h"

#include <QCryptographicHash>
#include <QFile>
#include <QtEndian>
#include <xcb/randr.h>
#include <xcb/res.h>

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

// The window's place; none unless it is on screen.
std::optional<QRect> boundsOf(const X11Connection& x, xcb_window_t window) {
    const auto state = x.ask(xcb_get_window_attributes_reply, xcb_get_window_attributes, window);
    if (!state || state->map_state != XCB_MAP_STATE_VIEWABLE || state->override_redirect) return std::nullopt;
    const auto size = x.ask(xcb_get_geometry_reply, xcb_get_geometry, window);
    const auto place = x.ask(xcb_translate_coordinates_reply, xcb_translate_coordinates, window, x.root(), 0, 0);
    if (!size || !place) return std::nullopt;
    return QRect(place->dst_x, place->dst_y, size->width, size->height);
}

// The windows of programs, from back to front. Only a window manager tells of those that are minimised.
QList<uint32_t> programWindows(const X11Connection& x) {
    if (auto managed = x.numbers(x.root(), x.atom("_NET_CLIENT_LIST_STACKING")); !managed.isEmpty()) return managed;
    const auto tree = x.ask(xcb_query_tree_reply, xcb_query_tree, x.root());
    if (!tree) return {};
    const xcb_window_t* children = xcb_query_tree_children(tree.get());
    QList<uint32_t> shown(children, children + tree->children_len);
    shown.removeIf([&](xcb_window_t window) { return !boundsOf(x, window); });
    return shown;
}

// The process that opened the window, as the display server knows it: a program in a container gives another number. 0
// for one on another computer.
uint32_t processOf(const X11Connection& x, xcb_window_t window) {
    const xcb_res_client_id_spec_t wanted{window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    const auto reply = x.ask(xcb_res_query_client_ids_reply, xcb_res_query_client_ids, 1, &wanted);
    const auto ids = reply ? xcb_res_query_client_ids_ids_iterator(reply.get()) : xcb_res_client_id_value_iterator_t{};
    return ids.rem && xcb_res_client_id_value_value_length(ids.data) ? *xcb_res_client_id_value_value(ids.data) : 0;
}

// A process number comes back, but not with the same start since the same start of the computer.
QString runOf(uint32_t process) {
    constexpr int startField = 19; // of those behind the program's name, which may have blanks in it
    QFile file(QStringLiteral("/proc/%1/stat").arg(process));
    const QString state = file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()).trimmed() : QString();
    if (!process || state.isEmpty()) return {};
    const QString start = state.mid(state.lastIndexOf(u')') + 2).section(u' ', startField, startField);
    return QStringLiteral("%1 %2 %3").arg(process).arg(start, startOfMachine());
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
    if (x.has(xcb_res_id)) x.ask(xcb_res_query_version_reply, xcb_res_query_version, 1, 2);
    QList<WindowInfo> windows;
    for (xcb_window_t window : programWindows(x)) {
        if (const auto types = x.numbers(window, type); types.contains(desktop) || types.contains(panel)) continue;
        const QByteArray owner = x.bytes(window, XCB_ATOM_WM_CLASS).split('\0').value(1), title = x.bytes(window, name);
        windows.prepend(
            {window, QString::fromUtf8(owner),
             title.isEmpty() ? QString::fromLatin1(x.bytes(window, XCB_ATOM_WM_NAME)) : QString::fromUtf8(title),
             int(x.numbers(window, process).value(0)), boundsOf(x, window).value_or(QRect()),
             x.has(xcb_res_id) ? runOf(processOf(x, window)) : QString()});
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
