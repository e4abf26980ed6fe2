#pragma once

namespace vela {

// Has the function called, on the thread at fault, before a bad access or an abort ends the process; those that were
// added later come first. It may only do what is safe in a signal handler. There is room for a few, each added once.
void callAtFatalSignal(void (*lastWords)(int signal));

} // namespace vela
