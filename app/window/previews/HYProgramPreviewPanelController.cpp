#include "app/window/previews/HYProgramPreviewPanelController.h"

#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/show/Show.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/data/Bundle.h"

namespace vela {

HYProgramPreviewPanelController::HYProgramPreviewPanelController(const Ref<Show>& document)
    : HYRenderingEnginePreviewPanelController(QStringLiteral("ProgramPanel"), document) {}

void HYProgramPreviewPanelController::configurePanel(HYPreviewPanel& panel) {
    HYRenderingEnginePreviewPanelController::configurePanel(panel);
    contentView().updateRenderingEngine(hyDocument()->programRenderingEngine);
}

QString HYProgramPreviewPanelController::windowTitle() const {
    return Bundle::main()
        .localizedString("ProgramWindowTitle", "%1 – Program Output (%2%)", "Document")
        .arg(hyDocument()->displayName(), QString::number(scalePercentage()));
}

} // namespace vela
