#pragma once

#include <QRect>
#include <QVariantMap>

namespace vela {

// A window of the desktop.
struct WindowInfo {
    uint32_t number = 0; // 0: none. After a login the same numbers go to other windows
    QString ownerName, title;
    int ownerProcess = 0; // 0: unknown
    QRect bounds;         // pixels from the desktop's top left, without the window manager's frame

    // The form that shows store.
    QVariantMap toDictionary() const;
    static WindowInfo fromDictionary(const QVariantMap& dictionary);
    bool operator==(const WindowInfo&) const = default;
};

} // namespace vela
