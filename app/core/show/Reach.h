#pragma once

#include "platform/object/Granted.h"
#include "platform/object/Object.h"

#include <QStringList>
#include <optional>

namespace vela {

class Show;

// Something beyond a show that a thing in it wants to reach: an address, a folder, the arguments of a program. Shows
// come from anybody, so what nobody has entered here or allowed waits, and the user is asked. What was allowed, and
// what the user has entered and saved, is remembered for this machine. From any thread.
//
// Whoever reaches out gets the thing for that from `grant`. Before, it says when its wish `wasRead` from a show, and
// when somebody has changed it. Where nobody knows the show, all shows count.
struct Reach {
    QString purpose; // for the user, such as "Open the web page"
    QString target;  // empty while there is none
    bool operator==(const Reach&) const = default;

    // What needs no yes: a page of the web, the usual folder, an account of the user's.
    static Reach harmless() { return {}; }
    bool isHarmless() const { return purpose.isEmpty(); }

    // Holds it back until the user allows it. Some have another target each time that they are read: so what was
    // allowed is remembered for the `record` that it was read from, too.
    void wasRead(const Ref<Show>& show, const QString& record = {}) const;
    // Somebody has just made it what it is, here or by remote control. What the show has brought along stays held back.
    void wasEntered(const Ref<Show>& show = nullptr) const;
    // Remembers what the user has entered, also for when another show brings it along.
    void wasStored(const Ref<Show>& show = nullptr) const;
    bool isHeldBack(const Ref<Show>& show = nullptr) const;

    // The thing, for whoever reaches out, if the user has allowed all `reaches` that are drawn from it. Without any, or
    // with one that has no target, it is refused.
    template <typename Thing>
    static std::optional<Granted<Thing>> grant(const Ref<Show>& show, const QList<Reach>& reaches, Thing thing) {
        if (!areAllowed(show, reaches)) return std::nullopt;
        return Granted<Thing>(std::move(thing));
    }

    // What is held back of the things in the show, in the order in which they came.
    static QList<Reach> heldBackIn(const Show& show);
    // The user's word.
    static void allow(const QList<Reach>& reaches);
    // Calls the handler on the main thread with what was held back until then.
    [[nodiscard]] static Token observe(const Object* observer,
                                       std::function<void(const QList<Reach>& allowed)> handler);

private:
    static bool areAllowed(const Ref<Show>& show, const QList<Reach>& reaches);
};

// While one lives, what this thread enters was sent with the password of remote control, if that is so: then it counts
// as the user's word.
class EnteredByRemote {
public:
    explicit EnteredByRemote(bool hadPassword);
    ~EnteredByRemote();
    EnteredByRemote(const EnteredByRemote&) = delete;

private:
    const bool before_;
};

// Posted with the show as sender, on the main thread, when the user starts something that is held back.
inline const QString ReachWasRefused = QStringLiteral("HYReachWasRefused");
// The user default by which shows may reach whatever they want, for machines without a display.
inline const QString ShowsMayReachEverything = QStringLiteral("HYShowsMayReachEverything");

} // namespace vela
