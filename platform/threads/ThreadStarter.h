#pragma once

#include <functional>
#include <thread>

// A thread inherits the priority of the one that starts it, and may lower it but never raise it again. So threads that
// serve everybody must not be started by whoever happens to need them first.

namespace vela {

// As the constructor of std::thread, but the thread has the ordinary priority of the process, whoever calls.
std::thread startThread(std::function<void()> body);

// Puts the calling thread, which has the ordinary priority, that far behind the others for good.
void lowerThreadPriority(int niceness);

} // namespace vela
