#pragma once

#include "platform/object/Object.h"

namespace vela {

class HYProtocolRenderer;

// Keeps the inputs of renderers of one composition equal: values, sources, files, accounts and signals. A member's
// values travel once it has been rendered. Main thread.
class HYRendererSyncGroup : public Object {
public:
    // Asked for each input of a member that joins: whether its changes travel. Without it all do.
    std::function<bool(const QString& inputKey, const HYProtocolRenderer& from)> shouldSyncForInputKey;
    // Called when anything but a signal has travelled.
    std::function<void(const QString& inputKey)> didSync;

    void addRenderer(const Ref<HYProtocolRenderer>& renderer);
    void removeRenderer(const Ref<HYProtocolRenderer>& renderer);

private:
    struct Member {
        Ref<HYProtocolRenderer> renderer;
        std::vector<Token> observers;
    };
    Token watch(HYProtocolRenderer& renderer, const QString& key);
    // False for the echo of a change that is on its way.
    bool propagate(const HYProtocolRenderer& from, const std::function<void(HYProtocolRenderer& to)>& change);

    std::vector<Member> members_;
    bool isPropagating_ = false;
};

} // namespace vela
