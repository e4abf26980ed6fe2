#include "platform/capture/x11/X11OtherWindows.h"

#include <ranges>
#include <span>
#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/res.h>
#include <xcb/shape.h>
#include <xcb/xfixes.h>

namespace vela {

namespace {

constexpr uint8_t PlainDepth = 24, AlphaDepth = 32;

QRegion regionOf(const xcb_rectangle_t* parts, int count) {
    QRegion region;
    for (const auto& part : std::span(parts, count)) region += QRect(part.x, part.y, part.width, part.height);
    return region;
}

} // namespace

X11OtherWindows::X11OtherWindows(const X11Connection& x)
    : x_(x),
      compositor_(x.atom("_NET_WM_CM_S0")),
      groundName_(x.atom("_XROOTPMAP_ID")),
      source_(xcb_generate_id(x)),
      region_(xcb_generate_id(x)) {
    for (auto* extension : {&xcb_composite_id, &xcb_xfixes_id, &xcb_render_id, &xcb_res_id, &xcb_shape_id})
        if (!x.has(*extension)) return;
    x.ask(xcb_composite_query_version_reply, xcb_composite_query_version, 0, 2);
    x.ask(xcb_xfixes_query_version_reply, xcb_xfixes_query_version, 4, 0);
    xcb_xfixes_create_region(x, region_, 0, nullptr);
    x.ask(xcb_res_query_version_reply, xcb_res_query_version, 1, 2);
    x.ask(xcb_render_query_version_reply, xcb_render_query_version, 0, 11);
    const auto root = x.ask(xcb_get_geometry_reply, xcb_get_geometry, x.root());
    if (!root || root->depth != PlainDepth) return;
    const uint32_t events =
        XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(x, x.root(), XCB_CW_EVENT_MASK, &events);
    const auto reply = x.ask(xcb_render_query_pict_formats_reply, xcb_render_query_pict_formats);
    auto formats =
        reply ? xcb_render_query_pict_formats_formats_iterator(reply.get()) : xcb_render_pictforminfo_iterator_t{};
    for (; formats.rem; xcb_render_pictforminfo_next(&formats)) {
        const auto& [id, type, depth, unused, colors, map] = *formats.data;
        if (type != XCB_RENDER_PICT_TYPE_DIRECT || colors.red_shift != 16 || colors.red_mask != 0xff) continue;
        if (depth == PlainDepth && !colors.alpha_mask) plain_ = id;
        if (depth == AlphaDepth && colors.alpha_mask) withAlpha_ = id;
    }
}

// As the display server knows them: a program may have several connections, and another number in a container.
std::vector<uint32_t> X11OtherWindows::ownClients() const {
    const xcb_res_client_id_spec_t everybody{XCB_NONE, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    const auto reply = x_.ask(xcb_res_query_client_ids_reply, xcb_res_query_client_ids, 1, &everybody);
    std::vector<std::pair<uint32_t, uint32_t>> clients; // with their processes
    auto ids = reply ? xcb_res_query_client_ids_ids_iterator(reply.get()) : xcb_res_client_id_value_iterator_t{};
    for (; ids.rem; xcb_res_client_id_value_next(&ids))
        if (xcb_res_client_id_value_value_length(ids.data))
            clients.emplace_back(ids.data->spec.client, *xcb_res_client_id_value_value(ids.data));
    const uint32_t self = xcb_get_setup(x_)->resource_id_base;
    const auto own = std::ranges::find(clients, self, &std::pair<uint32_t, uint32_t>::first);
    std::vector<uint32_t> found;
    if (own == clients.end()) return found;
    for (const auto& [client, process] : clients)
        if (process == own->second) found.push_back(client);
    return found;
}

// The frame that a window manager puts around a window is the manager's own; some have another one in between.
std::set<xcb_window_t> X11OtherWindows::ownAmong(const std::vector<Window>& shown) const {
    const auto clients = ownClients();
    const uint32_t mask = ~xcb_get_setup(x_)->resource_id_mask;
    std::set<xcb_window_t> own;
    std::vector<xcb_window_t> windows, frames; // each window, and in which of those shown it lies
    for (const Window& window : shown) windows.push_back(window.id);
    frames = windows;
    for (int level = 0;; ++level) {
        for (size_t at = 0; at < windows.size(); ++at)
            if (std::ranges::count(clients, windows[at] & mask)) own.insert(frames[at]);
        if (level == 2) return own;
        const auto trees = x_.askEach(xcb_query_tree_reply, xcb_query_tree, std::exchange(windows, {}));
        const auto around = std::exchange(frames, {});
        for (size_t at = 0; at < trees.size(); ++at) {
            if (!trees[at]) continue;
            const xcb_window_t* children = xcb_query_tree_children(trees[at].get());
            windows.insert(windows.end(), children, children + trees[at]->children_len);
            frames.resize(windows.size(), around[at]);
        }
    }
}

// From front to back.
std::vector<X11OtherWindows::Window> X11OtherWindows::shownWindows(bool isComposited) const {
    const auto tree = x_.ask(xcb_query_tree_reply, xcb_query_tree, x_.root());
    if (!tree) return {};
    const xcb_window_t* children = xcb_query_tree_children(tree.get());
    const std::vector all(children, children + tree->children_len);
    const auto states = x_.askEach(xcb_get_window_attributes_reply, xcb_get_window_attributes, all);
    const auto places = x_.askEach(xcb_get_geometry_reply, xcb_get_geometry, all);
    std::vector<Window> shown;
    for (size_t at = all.size(); at--;) {
        if (!states[at] || !places[at] || states[at]->map_state != XCB_MAP_STATE_VIEWABLE) continue;
        if (states[at]->_class == XCB_WINDOW_CLASS_INPUT_ONLY) {
            // Some desktops keep the windows of other workspaces open, below one that nobody sees.
            if (x_.bytes(all[at], XCB_ATOM_WM_NAME).endsWith(" guard window")) break;
            continue;
        }
        const auto& place = *places[at];
        const bool hasAlpha = place.depth == AlphaDepth;
        const int border = place.border_width;
        shown.push_back({.id = all[at],
                         .frame = {place.x, place.y, place.width + 2 * border, place.height + 2 * border},
                         .border = border,
                         .format = hasAlpha ? withAlpha_ : plain_,
                         .isOpaque = !hasAlpha || !isComposited});
    }
    return shown;
}

std::vector<xcb_window_t> X11OtherWindows::look(const QRect& area, const std::set<xcb_window_t>& rearranged) {
    const bool isFirst = area_.isEmpty();
    if (area.size() != area_.size()) resize(area.size());
    area_ = area;
    bare_ = area;
    windows_.clear();
    isSettling_ = hasNewlyDrawn_ = false;

    const auto compositor = x_.ask(xcb_get_selection_owner_reply, xcb_get_selection_owner, compositor_);
    const bool isComposited = compositor && compositor->owner;
    if (!isComposited && !rootsOwn_) rootsOwn_ = rootsBackground();
    ground_ = x_.numbers(x_.root(), groundName_).value(0, rootsOwn_);
    const auto shown = shownWindows(isComposited);
    const auto own = ownAmong(shown);
    const QRegion ownBefore = std::exchange(own_, {});
    for (const Window& window : shown)
        if (own.contains(window.id)) own_ += window.frame;

    auto known = std::exchange(others_, {});
    std::vector<xcb_window_t> seen;
    for (Window window : shown) {
        if (own.contains(window.id)) continue;
        Other& other = others_[window.id];
        const auto before = known.extract(window.id);
        if (before) {
            other = std::move(before.mapped());
        } else {
            xcb_composite_redirect_window(x_, window.id, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
            xcb_shape_select_input(x_, window.id, true);
            const uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
            xcb_change_window_attributes(x_, window.id, XCB_CW_EVENT_MASK, &events);
            other.content = xcb_generate_id(x_);
        }
        // What a window manager moves within its frame counts as drawn, though it may not be yet.
        if (window.frame.size() != other.size || (other.drawing && rearranged.contains(window.id))) {
            const bool isKept = isFirst && isComposited; // its pixels were not taken from the screen just now
            if (!isKept && (own_ + ownBefore).intersects(window.frame)) {
                if (other.drawing)
                    xcb_damage_destroy(x_, other.drawing);
                else
                    other.former = other.size;
                other.drawing = haveDrawnAnew(window.id);
                other.drawn = {};
            }
            other.size = window.frame.size();
        }
        window.content = other.content;
        if (!bare_.intersects(window.frame)) continue;
        const auto shape = x_.ask(xcb_shape_get_rectangles_reply, xcb_shape_get_rectangles, window.id,
                                  xcb_shape_kind_t(XCB_SHAPE_SK_BOUNDING));
        if (!shape) continue;
        window.visible = regionOf(xcb_shape_get_rectangles_rectangles(shape.get()), int(shape->rectangles_len));
        if (other.drawing) {
            const int border = window.border;
            const QRect inside({}, window.frame.size() - QSize(2 * border, 2 * border));
            if ((window.visible & inside).subtracted(other.drawn).isEmpty()) {
                xcb_damage_destroy(x_, other.drawing);
                other.drawing = XCB_NONE;
            } else {
                window.isFormer = !other.former.isEmpty();
                window.visible &= window.isFormer
                                      ? QRegion(-border, -border, other.former.width(), other.former.height())
                                      : other.drawn;
                isSettling_ = true;
                // For the next look: until then it may turn out that this was only moved.
                const QRegion newly = takeDrawn(other.drawing);
                hasNewlyDrawn_ |= !newly.isEmpty();
                other.drawn += newly;
            }
        }
        window.visible.translate(window.frame.topLeft() + QPoint(window.border, window.border));
        window.visible &= bare_;
        if (window.visible.isEmpty()) continue;
        if (window.isOpaque) bare_ -= window.visible;
        seen.push_back(window.id);
        windows_.push_back(std::move(window));
    }
    for (const auto& [window, other] : known) {
        xcb_free_pixmap(x_, other.content);
        if (other.drawing) xcb_damage_destroy(x_, other.drawing);
    }
    return seen;
}

// Answers what gathers the parts that have been.
uint32_t X11OtherWindows::haveDrawnAnew(xcb_window_t window) const {
    const uint32_t drawing = xcb_generate_id(x_);
    xcb_damage_create(x_, drawing, window, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    takeDrawn(drawing); // at first it has the whole window
    for (std::vector windows{window}; !windows.empty();) {
        for (const xcb_window_t each : windows) xcb_clear_area(x_, true, each, 0, 0, 0, 0);
        std::vector<xcb_window_t> inside;
        for (const auto& tree : x_.askEach(xcb_query_tree_reply, xcb_query_tree, windows)) {
            if (!tree) continue;
            const xcb_window_t* children = xcb_query_tree_children(tree.get());
            inside.insert(inside.end(), children, children + tree->children_len);
        }
        windows = std::move(inside);
    }
    return drawing;
}

QRegion X11OtherWindows::takeDrawn(uint32_t drawing) const {
    xcb_damage_subtract(x_, drawing, XCB_NONE, region_);
    const auto drawn = x_.ask(xcb_xfixes_fetch_region_reply, xcb_xfixes_fetch_region, region_);
    return drawn ? regionOf(xcb_xfixes_fetch_region_rectangles(drawn.get()),
                            xcb_xfixes_fetch_region_rectangles_length(drawn.get()))
                 : QRegion();
}

// Taken over by a window that is there for no longer than that, and is never drawn onto the screen.
xcb_pixmap_t X11OtherWindows::rootsBackground() const {
    const auto root = x_.ask(xcb_get_geometry_reply, xcb_get_geometry, x_.root());
    if (!root) return XCB_NONE;
    const xcb_window_t window = xcb_generate_id(x_);
    const uint32_t look[] = {XCB_BACK_PIXMAP_PARENT_RELATIVE, true}, below = XCB_STACK_MODE_BELOW;
    xcb_create_window(x_, XCB_COPY_FROM_PARENT, window, x_.root(), 0, 0, root->width, root->height, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                      XCB_CW_BACK_PIXMAP | XCB_CW_OVERRIDE_REDIRECT, look);
    xcb_composite_redirect_window(x_, window, XCB_COMPOSITE_REDIRECT_MANUAL);
    xcb_configure_window(x_, window, XCB_CONFIG_WINDOW_STACK_MODE, &below);
    xcb_map_window(x_, window);
    const xcb_pixmap_t pixmap = xcb_generate_id(x_);
    xcb_composite_name_window_pixmap(x_, window, pixmap);
    xcb_destroy_window(x_, window);
    return pixmap;
}

void X11OtherWindows::resize(QSize size) {
    if (pixmap_) {
        xcb_render_free_picture(x_, picture_);
        xcb_free_pixmap(x_, pixmap_);
    }
    pixmap_ = xcb_generate_id(x_);
    picture_ = xcb_generate_id(x_);
    xcb_create_pixmap(x_, PlainDepth, pixmap_, x_.root(), uint16_t(size.width()), uint16_t(size.height()));
    xcb_render_create_picture(x_, picture_, pixmap_, plain_, 0, nullptr);
}

xcb_drawable_t X11OtherWindows::draw() {
    if (!bare_.isEmpty()) {
        const xcb_rectangle_t all{0, 0, uint16_t(area_.width()), uint16_t(area_.height())};
        xcb_render_set_picture_clip_rectangles(x_, picture_, 0, 0, 1, &all);
        xcb_render_fill_rectangles(x_, XCB_RENDER_PICT_OP_SRC, picture_, {0, 0, 0, 0xffff}, 1, &all);
        if (ground_) paint(ground_, {.format = plain_, .isOpaque = true, .visible = bare_});
    }
    // A window gets another pixmap whenever it is resized or shown again; the former one stays as long as we name it.
    for (const Window& window : windows_ | std::views::reverse) {
        if (!window.isFormer) {
            xcb_free_pixmap(x_, window.content);
            xcb_composite_name_window_pixmap(x_, window.id, window.content);
        }
        paint(window.content, window);
    }
    return pixmap_;
}

void X11OtherWindows::paint(xcb_drawable_t from, const Window& window) {
    std::vector<xcb_rectangle_t> parts;
    for (const QRect& part : window.visible.translated(-area_.topLeft()))
        parts.push_back({int16_t(part.x()), int16_t(part.y()), uint16_t(part.width()), uint16_t(part.height())});
    xcb_render_set_picture_clip_rectangles(x_, picture_, 0, 0, uint32_t(parts.size()), parts.data());
    const uint32_t repeat = XCB_RENDER_REPEAT_NORMAL;
    xcb_render_create_picture(x_, source_, from, window.format, XCB_RENDER_CP_REPEAT, &repeat);
    const QRect all = window.visible.boundingRect();
    const QPoint within = all.topLeft() - window.frame.topLeft(), to = all.topLeft() - area_.topLeft();
    xcb_render_composite(x_, window.isOpaque ? XCB_RENDER_PICT_OP_SRC : XCB_RENDER_PICT_OP_OVER, source_, XCB_NONE,
                         picture_, int16_t(within.x()), int16_t(within.y()), 0, 0, int16_t(to.x()), int16_t(to.y()),
                         uint16_t(all.width()), uint16_t(all.height()));
    xcb_render_free_picture(x_, source_);
}

} // namespace vela
