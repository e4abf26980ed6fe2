#include "app/window/previews/HYLayerPreviewPanelController.h"

#include "app/core/engines/HYPreviewRenderingEngine.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/show/Show.h"
#include "app/window/previews/HYPreviewPanel.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/data/Bundle.h"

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
