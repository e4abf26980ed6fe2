#pragma once

#include "app/core/outputs/HYOutputDestination.h"

namespace vela {

// An output that may begin though it is not ready: in another folder, or once its platform answers.
class BeginsUnready {
public:
    virtual ~BeginsUnready() = default;
    virtual bool wouldBegin() const = 0; // if it was started now
};

inline bool beginsUnready(const HYOutputDestination& output) {
    const auto* able = dynamic_cast<const BeginsUnready*>(&output);
    return able && able->wouldBegin() && !output.heldBack();
}

} // namespace vela
