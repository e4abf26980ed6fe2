#pragma once

#include <cstdint>
#include <vector>

namespace vela {

// The codec types for which an encoder is installed ('avc1', 'hvc1', 'apcn', …). Probed once.
const std::vector<uint32_t>& installedVideoEncoders();

} // namespace vela
