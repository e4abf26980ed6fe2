#pragma once

#include "ui/ViewController.h"

namespace vela {

class Button;
class HYLayerContainerView;
class Popover;
class Show;

// The pane "Layer Stack": its header with the buttons that remove and add, and one row for each layer of the show.
class HYLayerStackViewController : public ViewController {
public:
    explicit HYLayerStackViewController(const Ref<Show>& show) : show_(show) {}

    HYLayerContainerView* layerContainerView();
    // Gives the stack the keyboard.
    void makeFirstResponder();
    // Opens the layer picker at the add button, or closes it.
    void toggleLayerRepositoryPopover();
    // Begin to rename the selected layer, or its edit variant, in its row.
    void editLayerName();
    void editSettingName();

    // Which rows are expanded.
    QVariantMap volatileStateDictionaryRepresentation() const;
    void restoreVolatileStateFromDictionaryRepresentation(const QVariantMap& state);
    // When the window closes: drops the rows and the picker.
    void cleanUp();

protected:
    QWidget* loadView() override;

private:
    const Weak<Show> show_;
    HYLayerContainerView* layerContainerView_ = nullptr;
    Button* plusButton_ = nullptr;
    Ref<Popover> layerRepositoryPopover_;
    Token selectionToken_;
};

} // namespace vela
