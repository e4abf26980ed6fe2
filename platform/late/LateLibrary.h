#pragma once

namespace vela {

// Some libraries of the system, with all that they need themselves, take longer to load than the rest of the program.
// A target that links what `vela_late_library` makes of them (see CMakeLists.txt here) calls their functions as ever,
// but the library is opened by the first call.
//
// Opens them all at once. Called on a thread that has time, so that no later call has to wait.
void openLateLibraries();

} // namespace vela
