#include "app/base/uikit/values/SeenState.h"

#include <gtest/gtest.h>

namespace vela {

TEST(SeenState, APressIsAboutWhatWasSeen) {
    struct Step {
        double at;
        int state = -1; // that is shown; without one the switch is pressed
        int about = -1;
        std::optional<bool> isByUser = {};
    };
    const std::initializer_list<Step> cases[] = {
        {{0, 1}, {5, -1, 1}, {5, 0}, {5.5, -1, 0}, {5.5, 1}, {6, -1, 1}}, // its own changes are known at once
        {{5, 1}, {5.3, -1, 1}},                                           // it came into sight like that
        {{0, 0}, {5, 1}, {5.3, -1, 0}, {5.8, -1, 1}},                     // somebody else was quicker
        {{0, 0}, {5, 1}, {5.1, -1, 0}, {5.6, -1, 1}},                     // and the second press takes it back
        {{0, 0}, {5, 1}, {5.4, 0}, {5.6, -1, 0}},                         // they took it back themselves
        {{0, 0}, {5, -1, 0}, {5.1, 2}, {5.9, 3}, {6, -1, 3}},             // a start has several steps
        {{0, 0}, {5, 1}, {5.1, -1, 0}, {5.2, 3}, {5.5, -1, 3}},           // it had just got ready
        {{0, 0}, {5, 1, -1, true}, {5.1, -1, 1}},                         // the user did it in another way
        {{0, 0}, {5, -1, 0}, {5.1, 1, -1, false}, {5.2, -1, 0}},          // and here somebody else
    };
    for (const auto& steps : cases) {
        SeenState<int> seen;
        for (const auto& [at, state, about, isByUser] : steps) {
            if (state >= 0)
                seen.show(state, isByUser, at);
            else
                EXPECT_EQ(seen.press(at), about) << &steps - cases << " at " << at;
        }
    }
}

} // namespace vela
