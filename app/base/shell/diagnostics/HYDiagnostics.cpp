#include "app/base/shell/diagnostics/HYDiagnostics.h"

#include "app/base/shell/diagnostics/HYDiagnosticsHelper.h"
#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "platform/data/Json.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

constexpr int verbose = 4;

QString withDetails(const QString& text, const QVariantMap& details) {
    if (details.isEmpty()) return text;
    const auto json = writeJson(HYDiagnosticsHelper::jsonSafeDictionary(details));
    return QStringLiteral("%1: %2").arg(text, json ? QString::fromUtf8(*json) : json.error().localizedDescription());
}

} // namespace

HYDiagnostics& HYDiagnostics::shared() {
    static HYDiagnostics diagnostics;
    return diagnostics;
}

void HYDiagnostics::reportEventWithName(const QString& name, const QVariantMap& properties, int severity) {
    NMDiagnostics::shared().reportEventWithName(name, properties, severity);
    velaLog(LogGeneral, verbose, withDetails(name, properties));
}

void HYDiagnostics::log(const QString& message) {
    NMDiagnostics::shared().log(message);
    velaLog(LogGeneral, verbose, message);
}

void HYDiagnostics::reportError(const std::optional<Error>& error, const QVariantMap& additionalUserInfo) {
    NMDiagnostics::shared().reportError(error, additionalUserInfo);
    if (error) logMessage(withDetails(error->localizedDescription(), additionalUserInfo));
}

void HYDiagnostics::reportErrorWithMessage(const QString& message) {
    NMDiagnostics::shared().reportErrorWithMessage(message);
    if (!message.isNull()) logMessage(message);
}

void HYDiagnostics::reportWarningWithMessage(const QString& message) {
    if (message.isNull()) return;
    NMDiagnostics::shared().reportEventWithName(QStringLiteral("Warning"), {{QStringLiteral("Warning"), message}});
    logMessage(message);
}

} // namespace vela
