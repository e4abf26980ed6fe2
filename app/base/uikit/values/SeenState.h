#pragma once

#include "platform/threads/HostClock.h"

#include <utility>

namespace vela {

// What a switch shows, and what somebody means who presses it. Nobody reacts at once: right after a change that came
// from elsewhere a press is about the state before.
class SeenState {
public:
    void show(int state, double now = hostSeconds()) {
        if (!std::exchange(isShown_, true)) shown_ = state; // it has just come into sight
        if (state == shown_) return;
        const bool isExpected = now - pressedAt_ < patience; // it follows from a press
        if (!isExpected && now - changedAt_ >= reaction) before_ = shown_;
        changedAt_ = isExpected ? never : now;
        shown_ = state;
    }
    int shown() const { return shown_; }

    // The switch is pressed: the state that this is about. Whoever wants the opposite of that, and finds it already
    // there, has nothing to do. Whoever presses again has looked.
    int press(double now = hostSeconds()) {
        pressedAt_ = now;
        return now - std::exchange(changedAt_, never) < reaction ? before_ : shown_;
    }

private:
    static constexpr double reaction = 0.7, patience = 1, never = -1e9; // seconds
    bool isShown_ = false;
    int shown_ = 0, before_ = 0;
    double changedAt_ = never, pressedAt_ = never;
};

} // namespace vela
