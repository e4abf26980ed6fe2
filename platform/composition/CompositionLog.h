#pragma once

#include "threads/Log.h"

namespace vela {

// Writes what is wrong with a composition. The same line is written once, however often the file is opened or drawn.
void logComposition(const QString& text);

} // namespace vela
