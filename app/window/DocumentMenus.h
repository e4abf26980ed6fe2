#pragma once

#include "platform/object/Object.h"
#include "platform/ui/Actions.h"

namespace vela {

class DocumentWindows;
class HYLayerStackViewController;
class HYPreviewPanelController;
class Show;

// Answers the commands of the main menu for one show, wherever in its window the keyboard is. It stands between that
// window and the document, and hands on to the columns what concerns their selection.
class DocumentMenus : public Responder {
public:
    explicit DocumentMenus(DocumentWindows& windows);
    Responder* nextResponder() const override;

private:
    void addUndoActions();
    void addBackgroundColorAction(const Ref<HYLayerStackViewController>& stack);
    void addPanelActions(const QString& name, const Ref<HYPreviewPanelController>& panel, const QString& showTitle,
                         const QString& hideTitle);
    void addMonitorActions(DocumentWindows& windows);
    void forward(const QString& action, Responder* target);

    const Weak<Show> show_;
};

} // namespace vela
