#pragma once

namespace vela {

// Whether the user keeps streams from the graphics card.
bool isHardwareEncoderDisabled();

} // namespace vela
