#pragma once

namespace vela {

// Lets the process live on when the session manager has gone, which at a log-out goes before its last clients. Its
// library would end the process on the spot. Call it when the window system is there.
void outliveSessionManager();

} // namespace vela
