#pragma once

#include "app/window/previews/HYPreviewPanelController.h"

namespace vela {

class HYRenderingEngineView;

// A panel with the picture of an engine. It follows the show's name, and keeps its scale when the video size changes.
class HYRenderingEnginePreviewPanelController : public HYPreviewPanelController {
public:
    using HYPreviewPanelController::HYPreviewPanelController;

protected:
    QWidget* createContentView() override;
    void configurePanel(HYPreviewPanel& panel) override;
    // Of a panel that has been made.
    HYRenderingEngineView& contentView() const;
    // Pixels of the screen for a hundred of the show.
    int scalePercentage() const;

    std::vector<Token> observations_;

private:
    void recalibrateWithSize(QSize size);

    QSize videoSize_;
};

} // namespace vela
