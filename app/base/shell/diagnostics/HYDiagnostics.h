#pragma once

#include "platform/object/Result.h"

namespace vela {

// Through here the application reports usage events, warnings and errors: to the diagnostics, and to the log. Safe from
// any thread. Plain log lines are written by velaLog.
class HYDiagnostics {
public:
    static HYDiagnostics& shared();

    void reportEventWithName(const QString& name, const QVariantMap& properties = {}, int severity = 0);
    void log(const QString& message);
    // No error writes nothing, nor does a null message.
    void reportError(const std::optional<Error>& error, const QVariantMap& additionalUserInfo = {});
    void reportErrorWithMessage(const QString& message);
    void reportWarningWithMessage(const QString& message);
};

} // namespace vela
