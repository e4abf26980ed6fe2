#include "app/window/previews/HYRenderingEnginePreviewPanelController.h"

#include "app/core/show/Show.h"
#include "app/window/previews/HYPreviewPanel.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"

#include <QScreen>

namespace vela {

QWidget* HYRenderingEnginePreviewPanelController::createContentView() {
    return new HYRenderingEngineView;
}

HYRenderingEngineView& HYRenderingEnginePreviewPanelController::contentView() const {
    return static_cast<HYRenderingEngineView&>(*previewPanel()->contentView());
}

void HYRenderingEnginePreviewPanelController::configurePanel(HYPreviewPanel& panel) {
    const Ref<Show> show = hyDocument();
    videoSize_ = show->videoSize();
    const QSize room = panel.window()->screen()->availableSize() * 0.9;
    double scale = 1;
    while (scale > 0.1 && (videoSize_.width() * scale > room.width() || videoSize_.height() * scale > room.height()))
        scale /= 2;
    panel.setContentAspectRatio(videoSize_);
    panel.setScaleFactor(scale);

    observations_.clear();
    observations_.push_back(NotificationCenter::shared().observe(
        this, HYDocumentVideoSizeDidChangeNotification, show.get(),
        [this](Notification&) {
            if (const auto show = hyDocument()) recalibrateWithSize(show->videoSize());
        },
        dispatch_async_to_main_if_needed));
}

void HYRenderingEnginePreviewPanelController::recalibrateWithSize(QSize size) {
    const QSize before = std::exchange(videoSize_, size);
    if (!previewPanel() || before == size) return;
    previewPanel()->setContentAspectRatio(size);
    if (!previewPanel()->window()->isFullScreen())
        previewPanel()->setScaleFactor(double(contentView().width()) / before.width());
    updateWindowTitle();
}

int HYRenderingEnginePreviewPanelController::scalePercentage() const {
    return qRound(100.0 * contentView().width() * contentView().devicePixelRatioF() / videoSize_.width());
}

} // namespace vela
