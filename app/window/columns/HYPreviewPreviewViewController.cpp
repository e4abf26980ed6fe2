#include "app/window/columns/HYPreviewPreviewViewController.h"

#include "app/base/shell/help/HYHelpManager.h"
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

namespace vela {

QWidget* HYPreviewPreviewViewController::loadView() {
    addAction("openHelpURL:", [this](auto&) { openHelpURL(); });
    return makeView(HYTheme::sharedTheme().previewViewBackgroundColor, 340);
}

void HYPreviewPreviewViewController::viewDidLoad() {
    header()->addButton("Help", "openHelpURL:", "Help for this layer");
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
    monitor()->picture->setVisible(layer != nullptr);
    monitor()->setInfoText(
        layer ? "" : "Once you have added a Layer to the Layer Stack, you can edit its settings in this column.");
}

// Layers without a page of their own have what the guide tells of all layers.
void HYPreviewPreviewViewController::openHelpURL() {
    const auto layer = document()->layers->selectedLayer();
    HYHelpManager::openPage(layer ? layer->layerTemplate()->helpURL() : QUrl(), "docs/guide.md#layers");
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
