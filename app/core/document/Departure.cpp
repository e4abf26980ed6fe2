#include "app/core/document/Departure.h"

#include "app/core/document/Agreement.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/document/ShowRecovery.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/dispatch/HYOutputDispatcher.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

#include <QCoreApplication>
#include <map>

namespace vela {

namespace {

constexpr Seconds LongestClosing(60); // of what outputs write

HYDocumentController& shows() {
    return HYDocumentController::sharedDocumentController();
}

// What the user lets go of, though it is unsaved or on air.
using Settled = std::map<Ref<HYDocument>, std::shared_ptr<const Agreement>>;

// The user works on until the last one is answered, so each is looked at again.
void review(Settled settled, const HYDocument::Answer& then) {
    for (const auto& document : shows().documents()) {
        document->commands()->finalizeUserInput();
        const auto agreement = settled.find(document);
        const bool isSettled = agreement != settled.end() && agreement->second->covers(*document);
        if (isSettled || !document->hasToAskBeforeClosing()) continue;
        document->showWindows(); // with the question
        return document->canCloseDocument(
            [=](bool mayClose) mutable {
                if (!mayClose) return then(false);
                settled.erase(document);
                if (document->hasToAskBeforeClosing()) settled[document] = std::make_shared<Agreement>(*document);
                review(std::move(settled), then);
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
