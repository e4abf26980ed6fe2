#pragma once

namespace vela {

// Offers what was kept of shows that had changes when the program ended without a question. Main thread.
class RecoveryOffers {
public:
    // At a launch: asks about each. Shows that the launch opens come first, and run whether or not somebody is there to
    // answer.
    static void begin();
};

} // namespace vela
