#pragma once

#include <QPointF>
#include <QVariantMap>
#include <optional>

namespace vela {

// A press or release of the mouse that a composition sends to a web page.
struct PageClick {
    bool isDown;
    QPointF place; // 0 to 1, from the top left of the whole page
    Qt::MouseButton button;
    Qt::KeyboardModifiers modifiers;

    // From {"event": "mousedown" or "mouseup", "x", "y", "buttons", "modifiers"}; the last two may be missing.
    static std::optional<PageClick> from(const QVariantMap& mouseEvent);
};

} // namespace vela
