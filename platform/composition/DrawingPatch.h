#pragma once

#include "platform/composition/Patch.h"

namespace vela {

// A patch that draws. What stands before it in its group lies below it in the picture; nobody clears before drawing.
class DrawingPatch : public Patch {
public:
    Input<bool> enable{this, "enable", true, {.help = "Off: draws nothing, and what only it needs does not run"}};

    // Draws what the last execution found. `canvas` counts in the units of the composition, from the middle, but with y
    // pointing down; Placement.h turns ports into places.
    virtual void draw(Canvas& canvas) const = 0;
    // Groups without anything to draw, or that draw elsewhere, say no.
    bool isDrawing() const override { return true; }
    bool wantsEveryFrame() const override { return true; }

protected:
    using Patch::Patch;
    bool execute(const Execution&) override { return true; }
    bool needs(const Port& input) const override { return enable || &input == &enable; }
};

} // namespace vela
