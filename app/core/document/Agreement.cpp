#include "app/core/document/Agreement.h"

#include "app/core/document/HYDocument.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/HYShowController.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/data/Bundle.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

QString nameOfSwitching() {
    return Bundle::main().localizedString("UndoActionVideoLayerToggleActiveState", {}, "Layers");
}

bool isOnAir(const HYDocument& document) {
    return document.showController->showState() != HYLiveState::Off;
}

QStringList outputsOnAir(const HYDocument& document) {
    QStringList found;
    for (const auto& output : document.outputDestinationManager->toArray())
        if (output->isActive()) found.append(output->uuid());
    return found;
}

} // namespace

Agreement::Agreement(HYDocument& document) : isShowOnAir_(isOnAir(document)), outputs_(outputsOnAir(document)) {
    document.commands()->finalizeUserInput();
    const auto undo = document.undoManager();
    auto& center = NotificationCenter::shared();
    begun_ = center.observe(&document, UndoManagerDidOpenUndoGroupNotification, undo.get(),
                            [edits = edits_](Notification&) { edits->hasBegun = true; });
    ended_ = center.observe(&document, UndoManagerDidCloseUndoGroupNotification, undo.get(),
                            [edits = edits_](Notification& notice) {
                                const auto& steps = static_cast<const UndoManager&>(*notice.sender);
                                if (steps.groupingLevel() > 0 || !edits->hasBegun.exchange(false)) return;
                                if (steps.undoActionName() != nameOfSwitching()) edits->areThere = true;
                            });
}

bool Agreement::covers(HYDocument& document) const {
    document.commands()->finalizeUserInput(); // what is being typed counts, too
    if (const auto undo = document.undoManager()) undo->endTurn();
    const auto isKnown = [this](const QString& output) { return outputs_.contains(output); };
    return !edits_->areThere && !edits_->hasBegun && (isShowOnAir_ || !isOnAir(document)) &&
           std::ranges::all_of(outputsOnAir(document), isKnown);
}

} // namespace vela
