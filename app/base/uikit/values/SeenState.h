#pragma once

#include "platform/threads/HostClock.h"

#include <optional>
#include <utility>

namespace vela {

// What somebody means who presses a switch. Nobody reacts at once: right after a change that came from elsewhere a
// press is about the state before. What can be switched in several ways has one of these for them all.
template <typename State> class SeenState {
public:
    static constexpr double reaction = 0.7; // seconds: nobody is quicker

    SeenState() = default; // it has yet to come into sight
    explicit SeenState(State state) : isShown_(true), shown_(state) {}

    // Who can't tell whether the user has made this change leaves it out: what follows a press counts as theirs.
    void show(State state, std::optional<bool> isByUser = {}, double now = hostSeconds()) {
        if (!std::exchange(isShown_, true)) shown_ = state;
        if (state == shown_) return;
        const bool isExpected = isByUser.value_or(now - pressedAt_ < patience);
        if (!isExpected && now - changedAt_ >= reaction) before_ = shown_;
        changedAt_ = isExpected ? never : now;
        shown_ = state;
    }
    State shown() const { return shown_; }

    // The switch was pressed at that time: the state that this is about. Whoever wants the opposite of that, and finds
    // it already there, has nothing to do. Whoever presses again has looked.
    State press(double at = hostSeconds()) {
        pressedAt_ = at;
        return at - std::exchange(changedAt_, never) < reaction ? before_ : shown_;
    }

private:
    static constexpr double patience = 1, never = -1e9; // seconds
    bool isShown_ = false;
    State shown_{}, before_{};
    double changedAt_ = never, pressedAt_ = never;
};

} // namespace vela
