#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

#include <list>

namespace vela {

class AwaitedSource;
class HYVideoLayer;
class HYVideoLayerSetting;
class LayerStack;

// Brings variants on air and takes layers off, between two frames of the program. What comes waits until the pictures
// of its composition are decoded, and up to a second for the first ones of its sources. Main thread.
class LiveSwitches {
public:
    explicit LiveSwitches(LayerStack& stack);
    ~LiveSwitches();

    // Gives the layer what it is asked for: at once if that can be. An earlier request that still waits is void.
    void add(const Ref<HYVideoLayer>& layer);
    // For a moment of the show, which brings a variant or takes the layer off. Where that variant is on air already, a
    // film that is over begins anew.
    static void changeWithShow(HYVideoLayer& layer, const Ref<HYVideoLayerSetting>& setting);

    // All that is asked for while one lives changes in one and the same frame.
    class Together {
    public:
        explicit Together(LayerStack& stack);
        ~Together();
        Together(const Together&) = delete;

    private:
        const Ref<LayerStack> stack_;
    };

private:
    struct Member {
        Ref<HYVideoLayer> layer;
        std::list<AwaitedSource> sources; // those that others draw with come last
    };
    struct Cut {
        std::list<Member> members;
        bool isTogether = false;
        double deadline = 0; // in the host's seconds
    };
    void begin();
    void end();
    bool perform(Cut& cut);
    void performWhatIsReady();
    static bool isReady(const Cut& cut);

    LayerStack& stack_;
    int openings_ = 0; // of `Together`
    bool isPerforming_ = false;
    Cut open_;
    std::list<Cut> waiting_;
    Timer retryTimer_;
};

} // namespace vela
