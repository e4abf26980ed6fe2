#include "app/launch/LogSetup.h"

#include "libs/foundation/NMLog.h"
#include "platform/data/Folders.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/Log.h"

namespace vela {

const QList<LogDomainSetting>& logDomainSettings() {
    static const QList<LogDomainSetting> settings = [] {
        const char* names[] = {"Devices",       "Sources",      "Loading",   "Saving",     "Rendering", "Audio",
                               "Movies",        "Recording",    "Undo",      "Pasteboard", "Triggers",  "Export",
                               "Miscellaneous", "Compositions", "Streaming", "Accounts"};
        QList<LogDomainSetting> result;
        for (int domain = 0; const char* name : names) {
            // Sound is silent at first: its messages come from the threads that must not be late.
            result.append({domain, QStringLiteral("HYLogDomain%1").arg(name), domain == LogAudio ? 0 : 1});
            ++domain;
        }
        return result;
    }();
    return settings;
}

static QString logPath() {
    return applicationSupportFolder() + "/Logs/velaCast.log";
}

bool isLogInUse() {
    return NMLogIsInUse(logPath());
}

void openLog() {
    const UserDefaults& defaults = UserDefaults::standard();
    for (const auto& [domain, key, level] : logDomainSettings())
        NMLogSetDomainLevel(domain, defaults.value(key).isValid() ? defaults.integerValue(key) : level);
    NMLogSetDomainLevel(LogGeneral, 1);
    NMLogSetDefaultDestination();
    // Left on by a debugger, freed objects stay in memory.
    if (qEnvironmentVariableIsSet("NSZombieEnabled")) logMessage("*** NSZombieEnabled enabled! ***");
    NMLogRegisterUserDefaultsDestinations(NMLogToStandardError | NMLogToBreadcrumbs);
    NMLogOpen(logPath());
    NMLogSessionHeader();
}

} // namespace vela
