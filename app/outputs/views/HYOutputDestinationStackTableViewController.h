#pragma once

#include "ui/ViewController.h"

namespace vela {

class HYOutputDestinationManager;

// The outputs of a show, one card for each, below a header strip of its own. It scrolls by itself. Main thread.
//
// Answers "renameSelectedOutputDestination:", "duplicateSelectedOutputDestination:", "minusButtonClicked:", "delete:"
// and "showOutputDestinationRepository:".
class HYOutputDestinationStackTableViewController : public ViewController {
public:
    explicit HYOutputDestinationStackTableViewController(const Ref<HYOutputDestinationManager>& manager);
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
};

} // namespace vela
