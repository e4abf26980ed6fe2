#include "app/window/multiview/HYMultiviewPanelController.h"

#include "app/core/show/Show.h"
#include "app/window/multiview/HYMultiViewViewController.h"
#include "app/window/previews/HYPreviewPanel.h"

#include <QScreen>

namespace vela {

namespace {
const QString panelID = QStringLiteral("MultiviewPanel"), dataKey = QStringLiteral("MultiviewData");
}

HYMultiviewPanelController::HYMultiviewPanelController(const Ref<Show>& document)
    : HYPreviewPanelController(panelID, document) {}

void HYMultiviewPanelController::cleanup() {
    HYPreviewPanelController::cleanup();
    if (multiViewViewController) multiViewViewController->cleanup();
}

QWidget* HYMultiviewPanelController::createContentView() {
    const QVariantMap stored = dictionaryRepresentationOfVolatileState()[panelID].toMap();
    multiViewViewController = make<HYMultiViewViewController>(hyDocument(), QString());
    multiViewViewController->updateWithVolatileState(stored[dataKey].toMap());
    return multiViewViewController->view();
}

void HYMultiviewPanelController::configurePanel(HYPreviewPanel& panel) {
    const QSize video = hyDocument()->videoSize(), room = panel.window()->screen()->availableSize() * 0.9;
    panel.window()->resize(video.boundedTo(video.scaled(room, Qt::KeepAspectRatio)));
    panel.didChangeOcclusion = [weak = Weak<HYMultiViewViewController>(multiViewViewController)](bool isVisible) {
        if (const auto multiview = weak.lock()) multiview->setViewVisible(isVisible);
    };
}

QString HYMultiviewPanelController::windowTitle() const {
    return hyDocument()->displayName() + " - Multiview 2";
}

QVariantMap HYMultiviewPanelController::dictionaryRepresentationOfVolatileState() const {
    QVariantMap entry = HYPreviewPanelController::dictionaryRepresentationOfVolatileState()[panelID].toMap();
    if (multiViewViewController)
        entry.insert(dataKey, multiViewViewController->dictionaryRepresentationOfVolatileState());
    return {{panelID, entry}};
}

} // namespace vela
