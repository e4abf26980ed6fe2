#pragma once

#include "platform/ui/Button.h"
#include "platform/ui/Popover.h"

namespace vela {

// A thermometer that changes once the heat slows the machine. A click explains its levels.
class HYThermalThrottlingImageView : public Button {
public:
    HYThermalThrottlingImageView();

private:
    Token observation_;
    Ref<Popover> description_;
};

} // namespace vela
