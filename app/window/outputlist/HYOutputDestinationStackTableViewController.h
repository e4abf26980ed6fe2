#pragma once

#include "platform/ui/OutlineView.h"
#include "platform/ui/ViewController.h"

namespace vela {

class Button;
class HeaderStrip;
class HYOutputDestination;
class HYOutputDestinationManager;
class OutputRowViewController;
class Popover;
class Show;

// The outputs of a show, one card for each, below a header strip of its own. It scrolls by itself. Main thread.
//
// Answers "renameSelectedOutputDestination:", "duplicateSelectedOutputDestination:", "minusButtonClicked:" and
// "showOutputDestinationRepository:".
class HYOutputDestinationStackTableViewController : public ViewController, private OutlineSource {
public:
    explicit HYOutputDestinationStackTableViewController(const Ref<Show>& show);
    ~HYOutputDestinationStackTableViewController() override;
    // Lets go of the outputs and their panes.
    void cleanup();

    bool hasSelection() const;
    void renameSelectedOutputDestination();
    void duplicateSelectedOutputDestination();
    // Removes the selected output; asks first when it runs.
    void minusButtonClicked();
    // The picker of new outputs, at the plus button.
    void showOutputDestinationRepository();
    bool hasOutputDestinationsRequestingUserAttention() const;

    QVariantMap volatileStateDictionaryRepresentation() const;
    void restoreVolatileStateFromDictionaryRepresentation(const QVariantMap& state);

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override;
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override;
    int heightOf(const Ref<Object>& item) override;
    QList<DragItem> dragItemsFor(const QList<Ref<Object>>& items) override;
    DragOperation validateDrop(const DragInfo& drag, DropPlace& place) override;
    bool acceptDrop(const DragInfo& drag, const DropPlace& place) override;
    Menu* contextMenu(OutlineView& outline) override;

    HeaderStrip* makeHeader();
    OutputRowViewController& rowFor(const Ref<Object>& output);
    Ref<HYOutputDestination> selectedOutput() const;
    Ref<HYOutputDestination> draggedOutput(const DragInfo& drag) const;
    void select(const Ref<HYOutputDestination>& output);
    void contentDidChange();
    void selectionDidChange();

    Ref<HYOutputDestinationManager> manager_; // null after the cleanup
    std::map<Ref<Object>, Ref<OutputRowViewController>> rows_;
    QPointer<OutlineView> list_;
    QWidget *emptyNote_ = nullptr, *attention_ = nullptr;
    Button *minusButton_ = nullptr, *plusButton_ = nullptr;
    Menu* contextMenu_ = nullptr;
    Ref<Popover> picker_;
    std::vector<Token> tokens_;
};

} // namespace vela
