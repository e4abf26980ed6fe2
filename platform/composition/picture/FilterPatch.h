#pragma once

#include "platform/composition/PatchRegistry.h"
#include "platform/graphics/Filters.h"

namespace vela {

// Makes one picture out of another. A subclass declares its amounts and answers the filter for them. Lengths at its
// ports are 1080ths of the picture's shorter side, so that every resolution looks the same.
class FilterPatch : public Patch {
public:
    Input<Image> image{this, "image"};

    bool execute(const Execution& frame) override;

    Output<Image> result{this, "image"};

protected:
    // Null leaves the picture as it is.
    virtual FilterRef filter() const = 0;
    // Whether what the filter adds around the picture is cut off again.
    virtual bool keepsSize() const { return false; }
    // Pixels for a length at a port.
    double pixels(double length) const;
};

} // namespace vela
