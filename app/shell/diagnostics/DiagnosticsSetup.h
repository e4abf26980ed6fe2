#pragma once

#include "object/Result.h"

#include <QStringList>
#include <QUrl>
#include <functional>

namespace vela {

// A question that stops the application until it is answered.
struct Question {
    QString messageText, informativeText;
    QStringList buttons;
};
// Shows it and answers the index of the button. The window layer has one; runs without a user bring their own.
using Questioner = std::function<int(const Question&)>;
// Opens a page or a new mail; empty for the user's own programs.
using UrlOpener = std::function<void(const QUrl&)>;

// First of all steps of a launch.
void setupDiagnostics();
// Asks on a later turn of the main queue whether the user agrees to diagnostics, unless that is known.
void askForDiagnosticsPermission(Questioner questioner);
// Whether the user agreed. Looking at the privacy policy, which then opens, is no consent.
bool presentAlertWithMessageText(const QString& messageText, const QString& informativeText,
                                 const Questioner& questioner, const UrlOpener& open = {});

// What support gets to read about an exception that was shown to the user.
QString exceptionReportText(const Exception& exception);
// Begins a mail to support with that text, which the user sends. Does nothing without a mail program.
void sendExceptionReport(const Exception& exception, const UrlOpener& open = {});

} // namespace vela
