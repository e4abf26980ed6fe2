#include "app/window/columns/HYPreviewPreviewViewController.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/engines/HYPreviewRenderingEngine.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/templates/HYLayerTemplate.h"
#include "app/core/show/Show.h"
#include "app/window/columns/MonitorView.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Button.h"
#include "platform/ui/Desktop.h"

namespace vela {

QWidget* HYPreviewPreviewViewController::loadView() {
    addAction("openHelpURL:", [this](auto&) { openHelpURL(); });
    return makeView(HYTheme::sharedTheme().previewViewBackgroundColor, 340);
}

void HYPreviewPreviewViewController::viewDidLoad() {
    helpButton_ = header()->addButton("Help", "openHelpURL:", "Help for this layer");
    header()->addButton("VideoPopUpIcon", "showLayerPreviewPanel:", "Show the selected layer in a window");
    monitor()->picture->setBackgroundStyle(HYRenderingEngineView::BackgroundStyle::Checkerboard);
    monitor()->picture->updateRenderingEngine(document()->previewRenderingEngine);
    for (const char* keyPath : {"selectedSetting.layer.name", "selectedSetting.isLiveSetting"})
        observations_.push_back(document()->layers->observe(this, keyPath, [this](const Change&) {
            dispatch_async_to_main_if_needed([self = refOf(this)] { self->validateCurrentSettingsControl(); });
        }));
    validateCurrentSettingsControl();
    updateViewing();
}

void HYPreviewPreviewViewController::cleanup() {
    setWindowIsVisible(false);
    MonitorViewController::cleanup();
}

void HYPreviewPreviewViewController::validateCurrentSettingsControl() {
    const auto show = document();
    const auto layer = show ? show->layers->selectedLayer() : nullptr;
    const auto setting = layer ? layer->editSetting() : nullptr;
    const bool isLive = setting && setting->isLiveSetting();
    QString text = QStringLiteral("Layer Settings");
    if (layer) text = QStringLiteral("%1 (v%2)").arg(layer->name(), QString::number(layer->layerTemplate()->version()));
    header()->titleLabel()->setText(isLive ? text + " - LIVE" : text);
    header()->setColor(isLive ? HYTheme::sharedTheme().liveStateLiveColor : QColor());
    helpButton_->setEnabled(layer && !layer->layerTemplate()->helpURL().isEmpty());
    monitor()->picture->setVisible(layer != nullptr);
    monitor()->setInfoText(
        layer ? "" : "Once you have added a Layer to the Layer Stack, you can edit its settings in this column.");
}

void HYPreviewPreviewViewController::openHelpURL() {
    const auto layer = document()->layers->selectedLayer();
    const QUrl url = layer ? layer->layerTemplate()->helpURL() : QUrl();
    if (url.isEmpty()) return;
    openURL(url);
    HYDiagnostics::shared().reportEventWithName("Help", {{"URL", url.toString()}});
}

void HYPreviewPreviewViewController::setWindowIsVisible(bool isVisible) {
    windowIsVisible_ = isVisible;
    if (isViewLoaded()) updateViewing();
}

// The engine counts its viewers, so it hears only of changes.
void HYPreviewPreviewViewController::updateViewing() {
    const auto show = document();
    const bool isViewing = windowIsVisible_ && !isCollapsed();
    if (!show || std::exchange(isViewing_, isViewing) == isViewing) return;
    if (isViewing)
        show->previewRenderingEngine->unpauseRendering();
    else
        show->previewRenderingEngine->pauseRenderingWaitUntilPaused(false, 1);
}

} // namespace vela
