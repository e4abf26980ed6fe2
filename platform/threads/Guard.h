#pragma once

#include <QString>
#include <functional>

namespace vela {

// Runs the block at the top of a thread, an event or a patch: what it throws is logged and work goes on. False when it
// threw. `where` names the place in the log.
bool runGuarded(const std::function<void()>& block, const QString& where);

// Name, reason and call stack of the exception being handled, as the log shows them.
QString describeCurrentException();

} // namespace vela
