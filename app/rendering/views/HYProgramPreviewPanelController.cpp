#include "views/HYProgramPreviewPanelController.h"

#include "data/Bundle.h"
#include "engines/HYProgramRenderingEngine.h"
#include "show/Show.h"
#include "views/HYRenderingEngineView.h"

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
