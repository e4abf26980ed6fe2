#pragma once

#include <QStringList>
#include <functional>

namespace vela {

// Runs the block at the top of a thread, an event or a patch: what it throws is logged and work goes on. False when it
// threw. `where` names the place in the log.
bool runGuarded(const std::function<void()>& block, const QString& where);

// The exception being handled, as the log shows it. `callStack` has a line for each call and leads to where it was
// thrown; for exceptions that don't know that, to here.
struct ExceptionDescription {
    QString text;
    QStringList callStack;
};
ExceptionDescription describeCurrentException();

} // namespace vela
