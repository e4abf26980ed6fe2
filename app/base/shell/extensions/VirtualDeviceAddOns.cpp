#include "app/base/shell/extensions/VirtualDeviceAddOns.h"

namespace vela {

VirtualDeviceAddOns& VirtualDeviceAddOns::shared() {
    static auto& addOns = *new VirtualDeviceAddOns;
    return addOns;
}

} // namespace vela
