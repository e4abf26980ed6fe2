#pragma once

#include "app/window/previews/HYRenderingEnginePreviewPanelController.h"

namespace vela {

// The panel that shows the preview of the selected layer. While it can be seen it counts as a viewer of that engine.
class HYLayerPreviewPanelController : public HYRenderingEnginePreviewPanelController {
public:
    explicit HYLayerPreviewPanelController(const Ref<Show>& document);

protected:
    void configurePanel(HYPreviewPanel& panel) override;
    QString windowTitle() const override;
};

} // namespace vela
