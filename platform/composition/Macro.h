#pragma once

#include "composition/DrawingPatch.h"
#include "composition/PatchDescription.h"

namespace vela {

// A patch made of patches. Its published ports stand beside those of its own class. It draws what the patches inside
// draw, in their order.
class Macro : public DrawingPatch {
public:
    // Makes the patches inside. Once, before the first run.
    virtual void build(const PatchDescription& description);

    void draw(Canvas& canvas) const override;
    std::vector<Patch*> subpatches() const override;
    void suspend() override;
    void stop() override;
    void resetRenderDuration() override;

    // Whether it draws anything at all; otherwise it is run only when its outputs are needed.
    virtual bool isDrawing() const { return isDrawing_; }

protected:
    bool execute(const Execution& frame) override;
    // Runs the patches inside that draw or want every frame, then brings the published outputs up to date.
    void runInside(const Execution& frame);
    void drawInside(Canvas& canvas) const;

private:
    std::vector<std::unique_ptr<Patch>> nodes_; // null for unknown classes
    bool isDrawing_ = false, hasIdle_ = false;
};

} // namespace vela
