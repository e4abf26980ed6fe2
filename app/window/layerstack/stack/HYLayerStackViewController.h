#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class Button;
class HYLayerContainerView;
class HYVideoLayer;
class LayerStack;
class Menu;
class Popover;
class Show;

// The pane "Layer Stack": its header with the buttons that remove and add, and one row for each layer of the show.
// It answers the actions of the menus that concern the selected layer and its variants.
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
    // Fills the menu with the colours that the selected layer's row can have.
    void updateBackgroundColorMenu(Menu& menu) const;

    // Which rows are expanded.
    QVariantMap volatileStateDictionaryRepresentation() const;
    void restoreVolatileStateFromDictionaryRepresentation(const QVariantMap& state);
    // When the window closes: drops the rows and the picker.
    void cleanUp();

protected:
    void setup() override;
    QWidget* loadView() override;

private:
    using Command = std::function<void(LayerStack&, HYVideoLayer&)>;
    using Validation = std::function<bool(HYVideoLayer&, MenuItem&)>;
    // Without a selected layer it is disabled and does nothing.
    void addSelectionAction(const QString& name, Command command, Validation validation = {});
    void addLayerActions();
    void addVariantActions();
    Ref<HYVideoLayer> selectedLayer() const;

    const Weak<Show> show_;
    HYLayerContainerView* layerContainerView_ = nullptr;
    Button* plusButton_ = nullptr;
    Ref<Popover> layerRepositoryPopover_;
    Token selectionToken_;
};

} // namespace vela
