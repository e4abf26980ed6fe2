#pragma once

#include "platform/ui/WindowController.h"

namespace vela {

class DocumentColumns;
class DocumentPopovers;
class DocumentToolbar;
class HYLayerColumnSplitViewController;
class HYMultiViewViewController;
class HYPreviewViewController;
class HYProgramSplitViewController;
class HYSourceRepositoryViewController;
class Popover;
class Show;

// The one main window of a show: menu bar, toolbar and columns. Closing it closes the show. Main thread.
class HYDocumentWindowController : public WindowController {
public:
    explicit HYDocumentWindowController(const Ref<Show>& document);
    // When the show closes: the window and all that belongs to it leave the screen.
    void cleanup();

    Ref<Show> document() const { return document_.lock(); }
    void setNextResponder(Responder* responder) { nextResponder_ = responder; }
    Responder* nextResponder() const override { return nextResponder_; }
    void showWindow() override;

    const Ref<HYSourceRepositoryViewController> sourceRepositoryViewController;
    const Ref<HYLayerColumnSplitViewController> layerColumn;
    const Ref<HYPreviewViewController> previewViewController;
    const Ref<HYMultiViewViewController> multiViewViewController;
    const Ref<HYProgramSplitViewController> programColumn;
    const Ref<DocumentColumns> columns;
    const Ref<DocumentToolbar> toolbar;
    const Ref<DocumentPopovers> popovers;

    // Entries of the restored one that mean nothing here are kept.
    QVariantMap volatileStateDictionaryRepresentation() const;
    void restoreVolatileStateFromDictionaryRepresentation(const QVariantMap& state);

protected:
    void setup() override;
    QWidget* loadWindow() override;
    void windowDidLoad() override;
    bool windowShouldClose() override;

private:
    void addColumnActions();
    void addToolbarActions();
    void observeDocument();
    void setShowsSources(bool shows);
    void giveUpFocusIn(QWidget& column, bool isHidden);
    void toggleMultiView();
    void updateTitle();
    void editSource(const ActionSender& sender);

    const Weak<Show> document_;
    ResponderLink nextResponder_;
    Ref<Popover> sourceEditor_; // while it is open
    QVariantMap restoredState_;
    std::vector<Token> observations_;
    bool wasShown_ = false;
};

// The show window in which the user works, or null.
HYDocumentWindowController* documentWindow();

} // namespace vela
