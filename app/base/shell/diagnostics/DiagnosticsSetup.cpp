#include "app/base/shell/diagnostics/DiagnosticsSetup.h"

#include "app/base/shell/diagnostics/HYDiagnosticsHelper.h"
#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "libs/foundation/BundleInformation.h"
#include "libs/foundation/UrlQueries.h"
#include "libs/networking/WebAddresses.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"

#include <QApplication>
#include <QDesktopServices>
#include <pthread.h>
#include <unistd.h>

namespace vela {

namespace {

const QString consentMessage = QStringLiteral("Keep Anonymous Diagnostics?");
const QString consentInformation =
    QStringLiteral("Crash logs and general usage information help to find faults. They stay on this computer until "
                   "you send them to support.\n\n"
                   "You can always revoke this permission in the velaCast Preferences.");

QString currentThread() {
    char name[16] = "";
    pthread_getname_np(pthread_self(), name, sizeof name);
    return QStringLiteral("%1 (%2)").arg(QString::fromLocal8Bit(name)).arg(gettid());
}

QString otherwise(const QString& text, const char* replacement) {
    return text.isEmpty() ? QString::fromLatin1(replacement) : text;
}

} // namespace

void setupDiagnostics() {
    UserDefaults::standard().registerDefaults({{QStringLiteral("NSApplicationCrashOnExceptions"), true}});
    NMDiagnostics::shared();
}

void askForDiagnosticsPermission() {
    const auto ask = [] {
        // Who is asked about a crashed show has other worries: the next launch asks.
        if (!hasDisplay() || QApplication::activeModalWidget()) return;
        NMDiagnostics::shared().configurePermission(
            [] { return presentAlertWithMessageText(consentMessage, consentInformation); });
    };
    // The launch queues its question about such a show later, and that one has to be there first.
    Queue::main().async([ask] { Queue::main().async(ask); });
}

std::optional<bool> presentAlertWithMessageText(const QString& messageText, const QString& informativeText) {
    Alert alert(messageText, informativeText, {"OK", "Don't keep data"});
    if (hasMakersServers()) alert.buttons.append("Privacy policy");
    alert.style = Alert::Informational;
    alert.cancelButton = 1;
    const int response = alert.runModal();
    if (alert.isUnanswered) return {};
    if (response == Alert::ThirdButton) openURL(makersURL(kNMCompanyHostKey, "/connect/velacast/privacy"));
    return response == Alert::FirstButton;
}

QString exceptionReportText(const Exception& exception) {
    const auto userInfo = writeJson(HYDiagnosticsHelper::jsonSafeDictionary(exception.userInfo()), true);
    return QStringLiteral("The following exception was raised during a session in velaCast:\nID: ") +
           NMDiagnostics::shared().runIdentifier() + QStringLiteral("\n\nVersion: ") +
           otherwise(shortVersionString(), "Unknown Version") + QStringLiteral(" ( ") +
           otherwise(bundleVersion(), "Unknown Build") + QStringLiteral(")\nException Type: ") + exception.name() +
           QStringLiteral("\nReason: ") + otherwise(exception.reason(), "No reason provided") +
           QStringLiteral("\nThread: ") + currentThread() + QStringLiteral("\nUser Info: ") +
           (exception.userInfo().isEmpty() || !userInfo ? QStringLiteral("No user info available")
                                                        : QString::fromUtf8(*userInfo)) +
           QStringLiteral("\n\nStacktrace:\n") + exception.callStackSymbols().join('\n');
}

void sendExceptionReport(const Exception& exception) {
    QUrl mail;
    mail.setScheme(QStringLiteral("mailto"));
    mail.setPath(infoDict().value("NMSupportAddress").toString());
    mail.setQuery(stringFromQueryComponents(
        {{"subject", "velaCast (macOS) Exception Report"}, {"body", exceptionReportText(exception)}}));
    QDesktopServices::openUrl(mail);
}

} // namespace vela
