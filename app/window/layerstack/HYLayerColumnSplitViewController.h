#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class HYLayerSetsViewController;
class HYLayerStackViewController;
class Show;

// The layer column: the stack above, the layer sets below. The header of the sets is the divider: a drag moves it, a
// click opens and closes them.
class HYLayerColumnSplitViewController : public ViewController {
public:
    explicit HYLayerColumnSplitViewController(const Ref<Show>& show);

    const Ref<HYLayerStackViewController> layerStackViewController;
    const Ref<HYLayerSetsViewController> layerSetsViewController;

    void toggleLayerSets();
    // With their header, which is all that is left of closed ones. For the window's stored state.
    int layerSetsHeight() const { return layerSetsHeight_; }
    void setLayerSetsHeight(int height);

protected:
    QWidget* loadView() override;

private:
    int layerSetsHeight_;
    int lastLayerSetsHeight_ = 0; // while `toggleLayerSets` has them closed
};

} // namespace vela
