#pragma once

#include "app/window/monitors/MonitorWindow.h"

namespace vela {

class HYSource;
class Show;

// How each source of a show is doing, as it tells itself: groups, their sources, and those sources' filters.
class HYSourcesPerformanceMonitorWindowController : public MonitorWindow {
public:
    explicit HYSourcesPerformanceMonitorWindowController(const Ref<Show>& document);
    enum Column {
        Name,
        SourceState,
        FPS,
        ExpectedFPS,
        RenderTime,
        RenderLoad,
        DroppedFrames,
        DroppedFramesByFiltering,
        VideoSize,
        AudioSampleRate
    };

    // On the program or in the preview.
    Property<bool> showOnlyLiveSources{this, "showOnlyLiveSources", false,
                                       &HYSourcesPerformanceMonitorWindowController::update};
    void update() override;

protected:
    QWidget* loadWindow() override;

private:
    void fill(QTreeWidgetItem& row, const HYSource& source);
    // A row opens as its model is open in the sources panel: when it is new, and when the user asks for it.
    void mirror(QTreeWidgetItem& row, bool isExpanded);

    const Weak<Show> document_;
    bool isMirroring_ = false;
};

} // namespace vela
