#pragma once

#include "app/kinds/devices/HYDevice.h"

namespace vela {

// How people tell a device from others: its name, and a number behind it when others before it have the same. It stays
// while they stay plugged in where they are.
QString titleOfDevice(const Ref<HYDevice>& device);

} // namespace vela
