#include "window/columns/HYPreviewPreviewViewController.h"

#include "controls/HYTheme.h"
#include "controls/kit/HeaderStrip.h"
#include "engines/HYPreviewRenderingEngine.h"
#include "layers/HYVideoLayer.h"
#include "layers/LayerStack.h"
#include "layers/templates/HYLayerTemplate.h"
#include "shell/diagnostics/HYDiagnostics.h"
#include "show/Show.h"
#include "threads/MainThread.h"
#include "ui/Button.h"
#include "ui/Desktop.h"
#include "views/HYRenderingEngineView.h"
#include "window/columns/MonitorView.h"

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
