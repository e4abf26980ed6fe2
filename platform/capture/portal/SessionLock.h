#pragma once

namespace vela {

// Whether the user has locked the desktop, as far as the system's login manager knows.
bool isSessionLocked();

} // namespace vela
