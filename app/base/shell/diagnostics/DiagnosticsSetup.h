#pragma once

#include "platform/object/Result.h"

namespace vela {

// First of all steps of a launch.
void setupDiagnostics();
// Asks on a later turn of the main queue whether the user agrees to diagnostics, unless that is known or nobody is
// there.
void askForDiagnosticsPermission();
// Whether the user agreed; nothing when the application quit instead. Looking at the privacy policy, which then opens,
// is no consent.
std::optional<bool> presentAlertWithMessageText(const QString& messageText, const QString& informativeText);

// What support gets to read about an exception that was shown to the user.
QString exceptionReportText(const Exception& exception);
// Begins a mail to support with that text, which the user sends. Does nothing without a mail program.
void sendExceptionReport(const Exception& exception);

} // namespace vela
