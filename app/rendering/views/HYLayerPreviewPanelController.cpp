#include "views/HYLayerPreviewPanelController.h"

#include "data/Bundle.h"
#include "engines/HYPreviewRenderingEngine.h"
#include "layers/HYVideoLayer.h"
#include "layers/LayerStack.h"
#include "show/Show.h"
#include "views/HYPreviewPanel.h"
#include "views/HYRenderingEngineView.h"

namespace vela {

HYLayerPreviewPanelController::HYLayerPreviewPanelController(const Ref<Show>& document)
    : HYRenderingEnginePreviewPanelController(QStringLiteral("LayerPreviewPanel"), document) {}

void HYLayerPreviewPanelController::configurePanel(HYPreviewPanel& panel) {
    HYRenderingEnginePreviewPanelController::configurePanel(panel);
    const Ref<Show> show = hyDocument();
    contentView().updateRenderingEngine(show->previewRenderingEngine);
    contentView().setBackgroundStyle(HYRenderingEngineView::BackgroundStyle::Checkerboard);
    panel.didChangeOcclusion = [weak = Weak<HYRenderingEngine>(show->previewRenderingEngine)](bool isVisible) {
        if (const auto engine = weak.lock())
            isVisible ? engine->unpauseRendering() : engine->pauseRenderingWaitUntilPaused(false, 1);
    };
    observations_.push_back(show->layers->observe(this, QStringLiteral("selectedSetting.layer.name"),
                                                  [this](const Change&) { updateWindowTitle(); }));
}

QString HYLayerPreviewPanelController::windowTitle() const {
    const auto layer = hyDocument()->layers->selectedLayer();
    return Bundle::main()
        .localizedString("LayerPreviewWindowTitle", "%1 – %2 (%3%)", "Document")
        .arg(hyDocument()->displayName(), layer ? layer->name() : QStringLiteral("No Layer"),
             QString::number(scalePercentage()));
}

} // namespace vela
