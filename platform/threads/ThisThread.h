#pragma once

namespace vela {

// Names the calling thread for debuggers and the system's process lists.
void nameThread(const char* name);

// Asks for real-time scheduling of the calling thread; false, logged once, when the system refuses.
bool makeThreadRealtime();

} // namespace vela
