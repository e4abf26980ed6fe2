#pragma once

#include "app/core/rendering/HYRenderingTarget.h"
#include "platform/object/Object.h"
#include "platform/object/WeakList.h"

#include <array>
#include <mutex>

namespace vela {

class HYProtocolRenderer;
class HYSource;
class RenderedSource;

// Keeps running what a source needs for its picture: the sources of its filters and of its composition, theirs, and so
// on. A source that is shown holds all of them itself, and one that only supplies holds none. So sources that use each
// other stop together, and nobody switches one source while he has another locked.
class SourceSuppliers {
public:
    using Activations = std::array<int, HYRenderingTargetEmbedded + 1>; // by target
    static HYRenderingTarget foremostTarget(const Activations& activations);

    // What that source is drawn with while somebody shows it. From any thread.
    static QList<Ref<RenderedSource>> of(const HYSource& source);

    explicit SourceSuppliers(HYSource& source) : source_(source) {}
    ~SourceSuppliers();

    // The source has other filters or another composition. On the thread that changes those.
    void renderersDidChange();
    // With the source's activations locked. True when `follow` has to be called, once they are unlocked.
    bool activationsDidChange(Activations activations);
    // Switches the suppliers, or leaves it to the thread that is doing so already.
    void follow();

private:
    using Sources = QList<Ref<RenderedSource>>;
    QList<Ref<HYProtocolRenderer>> renderers() const;
    void inputsDidChange();
    Sources findSuppliers();
    void hold(const Sources& wanted, HYRenderingTarget target);
    static void switchSupplier(RenderedSource& supplier, HYRenderingTarget target, int change);

    HYSource& source_;
    std::vector<Token> observations_;
    WeakList<HYSource> customers_; // those that hold this source as a supplier
    Activations heldAsSupplier_{}; // locked with the source's activations
    std::atomic<HYRenderingTarget> shownTarget_ = HYRenderingTargetNone;
    std::atomic<int> requests_ = 0;

    // Of the thread that follows. Others read the sources under the mutex.
    std::mutex heldMutex_;
    Sources held_;
    HYRenderingTarget heldTarget_ = HYRenderingTargetNone;
};

} // namespace vela
