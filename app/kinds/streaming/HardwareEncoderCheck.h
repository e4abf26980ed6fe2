#pragma once

namespace vela {

// Whether the user keeps streams from the graphics card.
bool isHardwareEncoderDisabled();
// Whether nobody would mind a faulty driver now, which may hold up the whole machine. Main thread.
bool mayTryGraphicsCards();

} // namespace vela
