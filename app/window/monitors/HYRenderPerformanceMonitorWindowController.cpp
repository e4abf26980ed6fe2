#include "app/window/monitors/HYRenderPerformanceMonitorWindowController.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/base/uikit/controls/kit/FigureLabel.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/views/HYGraphView.h"
#include "app/core/engines/HYPreviewRenderingEngine.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/window/monitors/NMVRamMonitor.h"
#include "app/window/previews/HYPerformanceMeter.h"
#include "platform/composition/Patch.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/HostClock.h"

#include <QTreeWidget>

namespace vela {

namespace {

const bool provided = LaunchSteps::provide("SystemDebugMode", [] {
    const UserDefaults& defaults = UserDefaults::standard();
    Patch::isTimed = defaults.boolValue("Debug") && defaults.boolValue("DebugQuartzComposerPerformance");
});

struct PatchTime {
    QString name;
    double milliseconds;
    QList<PatchTime> inside;
};

QList<PatchTime> timesInside(const Patch& macro) {
    QList<PatchTime> times;
    for (const Patch* patch : macro.subpatches())
        if (patch->className() != "QCSplitter")
            times.append({patch->name(), double(patch->renderDuration()) / 1e6, timesInside(*patch)});
    return times;
}

QString millisecondsText(double milliseconds) {
    return QString::number(milliseconds, 'f', 2) + " ms";
}

bool isDrawn(HYLiveState state) {
    return state == HYLiveState::Live || state == HYLiveState::LiveShutdown;
}

bool coversAllBelow(const HYVideoLayer& layer) {
    const bool declines = layer.outputKeys().contains(HYProtocolOutputUseCompositedLayersImage) &&
                          !layer.valueForOutputKey(HYProtocolOutputUseCompositedLayersImage).toBool();
    return layer.isOpaque && (declines || !layer.inputKeys().contains(HYProtocolInputCompositedLayersImage));
}

} // namespace

QWidget* HYRenderPerformanceMonitorWindowController::loadWindow() {
    const auto show = document_.lock();
    auto* figures = new FigureGrid;
    frameRate_ = figures->add("Frames per second");
    renderTime_ = figures->add("Program");
    previewTime_ = figures->add("Preview");
    auto* meter = new HYPerformanceMeter;
    meter->setFixedSize(36, 24);
    meter->setDelegate(show->programRenderingEngine);
    gpuMemorySummary_ = new Label;
    VRAMUsageGraphView_ = new HYGraphView;
    VRAMUsageGraphView_->setMaxValue(1);

    Form form(nullptr);
    form.bindTo(refOf(this));
    form.wide(figures).add(meter);
    graphicsStatisticsView_ = &form.row("Free video memory:", gpuMemorySummary_).add(VRAMUsageGraphView_);
    form.wide(new QWidget).addCheck("Live layers only", "showLiveLayersOnly");
    return makeWindow(form.view(),
                      {{"Layer", 220}, {"Render Time", 100}, {"Load", 120}, {"Obscured", 80}, {"Opaque", 70}});
}

double HYRenderPerformanceMonitorWindowController::referenceTime(double frame, double average, double slowestLayer) {
    return std::lerp(frame, slowestLayer, std::clamp((average - 0.6 * frame) / (0.4 * frame), 0.0, 1.0));
}

void HYRenderPerformanceMonitorWindowController::update() {
    const auto show = document_.lock();
    if (!show || !isWindowLoaded()) return;
    window()->setWindowTitle(show->displayName() + " - Render Performance");
    const double frame = show->frameRate().seconds() * 1000;
    const double average = renderDurationAverage_.averageWith(show->programRenderingEngine->renderDuration()) * 1000;
    frameRate_->setText(QString::asprintf("%.1f of %.1f", 1000 / std::max(frame, average), 1000 / frame));
    renderTime_->setText(QString::asprintf("%.1f of %.1f ms", average, frame));
    previewTime_->setText(QString::asprintf("%.1f ms", show->previewRenderingEngine->renderDuration() * 1000));
    updateLayers(*show, frame, average);
    if (hostSeconds() - memoryReadAt_ > 0.9) updateVRAMInfo();
}

void HYRenderPerformanceMonitorWindowController::updateLayers(const Show& show, double frame, double average) {
    QList<Ref<HYVideoLayer>> layers = show.layers->layers();
    if (showLiveLayersOnly()) layers.removeIf([](const auto& layer) { return !isDrawn(layer->liveState()); });
    QStringList keys;
    QList<double> times;
    for (const auto& layer : layers) {
        keys.append(QString::number(quintptr(layer.get())));
        times.append(isDrawn(layer->liveState()) ? double(layer->renderTimes.averagedTimeRequiredToRender()) / 1e6 : 0);
    }
    setRows(*outlineView->invisibleRootItem(), keys);
    outlineView->setRootIsDecorated(Patch::isTimed);
    const double reference = referenceTime(frame, average, times.isEmpty() ? 0 : std::ranges::max(times));
    for (int i = 0; i < layers.size(); ++i) {
        HYVideoLayer& layer = *layers[i];
        QTreeWidgetItem& row = *outlineView->topLevelItem(i);
        const HYLiveState state = layer.liveState;
        row.setIcon(Name, state == HYLiveState::Live ? redDot() : isOnAir(state) ? yellowDot() : grayDot());
        row.setText(Name, layer.name().isEmpty() ? "(unnamed)" : layer.name());
        row.setText(RenderTime, millisecondsText(times[i]));
        row.setData(Load, LoadRole, reference > 0 ? times[i] / reference * 10 : 0);
        row.setText(Obscured, layer.isObscured() ? "Yes" : "No");
        row.setText(Opaque, coversAllBelow(layer) ? "Yes" : "No");
        if (Patch::isTimed) updatePatches(row, layer);
    }
}

// The times are set back, so that a patch that no longer runs shows none.
void HYRenderPerformanceMonitorWindowController::updatePatches(QTreeWidgetItem& row, HYVideoLayer& layer) {
    QList<PatchTime> times;
    layer.visitPatch([&](Patch& root) {
        times = timesInside(root);
        root.resetRenderDuration();
    });
    const auto fill = [](const auto& self, QTreeWidgetItem& parent, const QList<PatchTime>& patches) -> void {
        QStringList keys;
        for (const PatchTime& patch : patches) keys.append(QString::number(keys.size()) + patch.name);
        setRows(parent, keys);
        for (int i = 0; i < patches.size(); ++i) {
            parent.child(i)->setText(Name, patches[i].name);
            parent.child(i)->setText(RenderTime, millisecondsText(patches[i].milliseconds));
            self(self, *parent.child(i), patches[i].inside);
        }
    };
    fill(fill, row, times);
}

void HYRenderPerformanceMonitorWindowController::updateVRAMInfo() {
    memoryReadAt_ = hostSeconds();
    const NMVRamMonitor& memory = NMVRamMonitor::sharedVRamMonitor();
    const bool isKnown = memory.totalVram() > 0 && memory.freeVram() > 0;
    graphicsStatisticsView_->setVisible(isKnown);
    if (!isKnown) return;
    gpuMemorySummary_->setText(QLocale().formattedDataSize(memory.freeVram()) + " of " +
                               QLocale().formattedDataSize(memory.totalVram()));
    memoryData_.append(double(memory.usedVram()) / double(memory.totalVram()));
    if (memoryData_.size() > VRAMUsageGraphView_->numberOfDataPoints) memoryData_.removeFirst();
    VRAMUsageGraphView_->updateWith(memoryData_);
}

} // namespace vela
