#pragma once

#include "app/base/uikit/values/HYMovingAverage.h"
#include "app/window/monitors/MonitorWindow.h"

class QLabel;

namespace vela {

class HYGraphView;
class HYVideoLayer;
class Show;

// How hard the program's engine works, and which layer makes it so. With the user defaults "Debug" and
// "DebugQuartzComposerPerformance" a layer opens into its patches.
class HYRenderPerformanceMonitorWindowController : public MonitorWindow {
public:
    explicit HYRenderPerformanceMonitorWindowController(const Ref<Show>& document) : document_(document) {}
    enum Column { Name, RenderTime, Load, Obscured, Opaque };

    Property<bool> showLiveLayersOnly{this, "showLiveLayersOnly", false,
                                      &HYRenderPerformanceMonitorWindowController::update};
    void update() override;

    // What a layer's time is measured by: the frame's, until the engine needs 60 % of that; from 100 % on the slowest
    // layer's.
    static double referenceTime(double frame, double average, double slowestLayer);

protected:
    QWidget* loadWindow() override;

private:
    void updateLayers(const Show& show, double frame, double average);
    void updatePatches(QTreeWidgetItem& row, HYVideoLayer& layer);
    void updateVRAMInfo();

    const Weak<Show> document_;
    HYMovingAverage renderDurationAverage_{8};
    QLabel *frameRate_ = nullptr, *renderTime_ = nullptr, *previewTime_ = nullptr, *gpuMemorySummary_ = nullptr;
    QWidget* graphicsStatisticsView_ = nullptr;
    HYGraphView* VRAMUsageGraphView_ = nullptr;
    QList<double> memoryData_;
    double memoryReadAt_ = 0;
};

} // namespace vela
