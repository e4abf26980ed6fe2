#pragma once

namespace vela {

// At the end of the process, when the user has asked to delete all preferences: starts the program anew, in the place
// of this process. Else does nothing.
void relaunchIfPrepared();

} // namespace vela
