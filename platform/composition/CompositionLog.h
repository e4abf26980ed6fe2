#pragma once

#include "platform/threads/Log.h"

namespace vela {

// Writes what is wrong with a composition. The same line is written once, however often the file is opened or drawn.
void logComposition(const QString& text);

// Writes a line to the system's log, at its debug level. Costs the caller no wait: another thread does it, and when the
// system does not keep up, lines are dropped.
void logToSystem(const QString& text);

} // namespace vela
