#pragma once

#include "platform/object/Object.h"

#include <QStringList>

namespace vela {

class Show;

// Something beyond a show that a thing in it wants to reach: an address, a folder, the arguments of a program. Shows
// come from anybody, so what one brings along is held back until the user allows it. What the user makes here is not.
// Either is remembered for this machine. From any thread.
//
// Whoever has such a wish says so when it `wasRead`, before anything is done with it, and when it is stored; and asks
// whether it `isHeldBack` right before reaching out. Where nobody knows the show, all shows count.
struct Reach {
    QString purpose; // for the user, such as "Open the web page"
    QString target;  // empty when nothing beyond the show is reached
    bool operator==(const Reach&) const = default;

    // Some have another target each time that they are read. So what the user allows is remembered for the `record`
    // that it was read from, too.
    void wasRead(const Ref<Show>& show, const QString& record = {}) const;
    // Allows what the user has entered in that show, also where another one has brought it along.
    void wasStored(const Ref<Show>& show = nullptr) const;
    bool isHeldBack(const Ref<Show>& show = nullptr) const;

    // What is held back of the things that were read for the show, in their order.
    static QList<Reach> heldBackIn(const Show& show);
    // The user's word.
    static void allow(const QList<Reach>& reaches);
    // Calls the handler on the main thread after each `allow`, with what was held back until then.
    [[nodiscard]] static Token observe(const Object* observer,
                                       std::function<void(const QList<Reach>& allowed)> handler);
};

// Posted with the show as sender, on the main thread, when the user starts something that is held back.
inline const QString ReachWasRefused = QStringLiteral("HYReachWasRefused");
// The user default by which shows may reach whatever they want, for machines without a display.
inline const QString ShowsMayReachEverything = QStringLiteral("HYShowsMayReachEverything");

} // namespace vela
