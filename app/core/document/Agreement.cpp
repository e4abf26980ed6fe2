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

} // namespace

RunningParts::RunningParts(const HYDocument& document)
    : isShowOnAir_(document.showController->showState() != HYLiveState::Off) {
    for (const auto& output : document.outputDestinationManager->toArray())
        if (output->isActive()) outputs_.append(output->uuid());
}

bool RunningParts::covers(const RunningParts& later) const {
    const auto isKnown = [this](const QString& output) { return outputs_.contains(output); };
    return (isShowOnAir_ || !later.isShowOnAir_) && std::ranges::all_of(later.outputs_, isKnown);
}

Agreement::Agreement(HYDocument& document) : running_(document) {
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
    return !edits_->areThere && !edits_->hasBegun && running_.covers(RunningParts(document));
}

} // namespace vela
