#pragma once

#include "app/window/previews/HYRenderingEnginePreviewPanelController.h"

namespace vela {

// The panel that shows the program.
class HYProgramPreviewPanelController : public HYRenderingEnginePreviewPanelController {
public:
    explicit HYProgramPreviewPanelController(const Ref<Show>& document);

protected:
    void configurePanel(HYPreviewPanel& panel) override;
    QString windowTitle() const override;
};

} // namespace vela
