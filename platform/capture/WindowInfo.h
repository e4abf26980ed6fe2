#pragma once

#include <QRect>
#include <QVariantMap>

namespace vela {

// A window of the desktop.
struct WindowInfo {
    uint32_t number = 0; // 0: none. When its program has ended, other windows get the same number
    QString ownerName, title;
    int ownerProcess = 0; // 0: unknown
    QRect bounds;         // pixels from the desktop's top left, without its frame; empty while it is minimised
    QString ownerRun;     // tells one run of the program from all others; empty when unknown

    bool isOnScreen() const { return !bounds.isEmpty(); }
    bool isSameWindow(const WindowInfo& other) const;
    // Whether it has the name of that window, which has gone, and is not one that was there beside it.
    bool mayReplace(const WindowInfo& other) const;

    // The form that shows store.
    QVariantMap toDictionary() const;
    static WindowInfo fromDictionary(const QVariantMap& dictionary);
    bool operator==(const WindowInfo&) const = default;
};

} // namespace vela
