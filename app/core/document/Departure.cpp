#include "app/core/document/Departure.h"

#include "app/core/document/HYDocumentController.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/document/ShowRecovery.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/dispatch/HYOutputDispatcher.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

#include <QCoreApplication>

namespace vela {

namespace {

constexpr Seconds LongestClosing(60); // of what outputs write

HYDocumentController& shows() {
    return HYDocumentController::sharedDocumentController();
}

// The given ones were asked about, and the user lets go of what is still unsaved or on air in them.
void review(const QList<Ref<HYDocument>>& settled, const HYDocument::Answer& then) {
    for (const auto& document : shows().documents()) {
        document->commands()->finalizeUserInput();
        if (settled.contains(document) || !document->hasToAskBeforeClosing()) continue;
        document->showWindows(); // with the question
        return document->canCloseDocument(
            [=](bool mayClose) {
                // The user works on meanwhile: one that was saved may have changed again when the last one is answered.
                const bool isSettled = document->hasToAskBeforeClosing();
                mayClose ? review(isSettled ? settled + QList{document} : settled, then) : then(false);
            },
            true);
    }
    then(true);
}

} // namespace

void Departure::review(const HYDocument::Answer& then) {
    requireMainThread();
    vela::review({}, then);
}

void Departure::keepChanges() {
    for (const auto& document : shows().documents())
        if (!document->ignoresChanges()) document->recovery().keep();
}

void Departure::stopAllOutputs() {
    requireMainThread();
    for (const auto& document : shows().documents()) {
        document->recovery().keepLast();
        document->outputDestinationManager->stopForGood();
    }
    if (!HYOutputDispatcher::waitUntilAllWritersAreClosed(LongestClosing))
        logMessage(QStringLiteral("Quitting although an output has not finished writing"));
    QCoreApplication::sendPostedEvents(); // the outputs hear of it
}

void Departure::closeAll() {
    shows().finishOpening();
    for (const auto& document : shows().documents()) document->close();
}

} // namespace vela
