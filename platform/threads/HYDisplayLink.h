#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

// The clock of the user interface: calls its clients at every refresh of the screen, or at every second one, on a
// thread of its own. It stands still without clients. Without a screen it ticks 60 times a second.
//
// Once a client is removed no call of it begins, and none is running unless it removed itself. A call may therefore not
// wait for the main thread, which could be waiting for it.
class HYDisplayLink {
public:
    static HYDisplayLink& sharedDisplayLink();

    // Replaces what the client had. It is held weakly, kept alive during a call, and forgotten when it goes.
    void addClient(const Object* client, bool halfRefreshRate, Block block);
    void removeClient(const Object* client);
    // For a client that is no Object: the token decides.
    [[nodiscard]] Token addClient(bool halfRefreshRate, Block block);

private:
    HYDisplayLink();
    struct State;
    State& state_; // stays as long as the process
};

} // namespace vela
