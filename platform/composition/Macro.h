#pragma once

#include "platform/composition/DrawingPatch.h"
#include "platform/composition/PatchDescription.h"

namespace vela {

// A patch made of patches. Its published ports stand beside those of its own class. It draws what the patches inside
// draw, in their order.
class Macro : public DrawingPatch {
public:
    Macro() : DrawingPatch(TimeMode::Idle) {}

    // Makes the patches inside. Once, before the first run.
    virtual void build(const PatchDescriptionRef& description);

    void draw(Canvas& canvas) const override { drawInside(canvas); }
    std::vector<Patch*> subpatches() const override;
    bool isDrawing() const override { return !drawing_.empty(); }
    bool wantsEveryFrame() const override { return !active_.empty(); }
    void suspend() override;
    void stop() override;
    void resetRenderDuration() override;

protected:
    bool execute(const Execution& frame) override;
    // Runs the patches inside that draw or want every frame, then brings the published outputs up to date.
    virtual void runInside(const Execution& frame);
    void drawInside(Canvas& canvas) const;
    // Lets an input of a patch inside follow one of this patch.
    static void feed(Port& inside, const Port& port) { inside.connect(nullptr, &port); }

private:
    void addPatch(const PatchDescriptionRef& node);
    void connect(const PatchDescription& description);
    void publish(const PatchDescription& description);
    void complain(const PatchDescription& node, const QString& port) const;

    std::vector<std::unique_ptr<Patch>> nodes_; // null for unknown classes
    std::vector<Patch*> active_;                // those that run in every frame
    std::vector<const DrawingPatch*> drawing_;
    std::vector<Port*> publishedOutputs_;
    bool isInsideRunning_ = false;
};

} // namespace vela
