#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

class FirstPictureOnDemand;
class LayerStack;

// Keeps the films ready that the operator is likely to take next: those in the preview, in other variants of a layer
// that is on air, in the layer sets, and then in layers that are off, as many as cost little. Main thread, but for
// `follow`.
class CuedSources {
public:
    explicit CuedSources(LayerStack& stack) : stack_(stack) {}
    ~CuedSources();

    // Something has changed that the choice depends on. It is made anew a moment later. From any thread.
    void follow();

private:
    using Sources = QList<Ref<Object>>;
    Sources choose() const;
    void update();

    LayerStack& stack_;
    std::atomic<bool> isDue_ = false;
    Sources cued_;
};

} // namespace vela
