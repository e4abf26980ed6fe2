#include "app/window/monitors/HYSourcesPerformanceMonitorWindowController.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/data/Values.h"
#include "platform/ui/Images.h"

#include <QScopedValueRollback>
#include <QTreeWidget>

namespace vela {

namespace {

bool isLive(const Ref<HYSource>& source) {
    return source->tallyState() == HYTallyStateProgram || source->tallyState() == HYTallyStatePreview;
}

QString stateText(HYTallyState state) {
    return state == HYTallyStateProgram   ? "Program"
           : state == HYTallyStatePreview ? "Preview"
           : state == HYTallyStateEffect  ? "Effect"
           : state == HYTallyStateOff     ? ""
                                          : "In use";
}

QString numberText(const QVariant& value, int decimals, double factor = 1, const char* unit = "") {
    return isNumber(value) ? QString::number(value.toDouble() * factor, 'f', decimals) + unit : QString();
}

QString audioText(const QVariantMap& data) {
    QStringList parts{numberText(data["AudioSampleRate"], 0), data["AudioFormat"].toString(),
                      numberText(data["AudioBitsPerSample"], 0, 1, "-bit")};
    parts.removeAll(QString());
    return parts.join(' ');
}

} // namespace

HYSourcesPerformanceMonitorWindowController::HYSourcesPerformanceMonitorWindowController(const Ref<Show>& document)
    : document_(document) {
    addAction("expandAllOutlineViewItemsButtonClicked:", [this](auto&) { outlineView->expandAll(); });
    addAction("collapseAllOutlineViewItemsButtonClicked:", [this](auto&) { outlineView->collapseAll(); });
    addAction("mirrorSourcesButtonClicked:", [this](auto&) {
        const QScopedValueRollback mirroring(isMirroring_, true);
        update();
    });
}

QWidget* HYSourcesPerformanceMonitorWindowController::loadWindow() {
    Form form(nullptr);
    form.bindTo(refOf(this))
        .wide(new QWidget)
        .addCheck("Live sources only", "showOnlyLiveSources")
        .addButton("Expand All", "expandAllOutlineViewItemsButtonClicked:")
        .addButton("Collapse All", "collapseAllOutlineViewItemsButtonClicked:")
        .addButton("As in Sources", "mirrorSourcesButtonClicked:");
    return makeWindow(form.view(), {{"Name", 190},
                                    {"State", 64},
                                    {"FPS", 44},
                                    {"Expected", 64},
                                    {"Filter Time", 76},
                                    {"Filter Load", 76},
                                    {"Dropped", 62},
                                    {"By Filters", 68},
                                    {"Video Size", 88},
                                    {"Audio", 104}}); // in all no wider than the room beside the layers' Live buttons
}

void HYSourcesPerformanceMonitorWindowController::update() {
    const auto show = document_.lock();
    if (!show || !isWindowLoaded()) return;
    window()->setWindowTitle(show->displayName() + " - Sources Performance");
    QList<HYSourceGroup> groups = show->sourceRepository->groups.sourceGroups();
    if (showOnlyLiveSources()) {
        for (HYSourceGroup& group : groups) group.sources.removeIf(std::not_fn(isLive));
        groups.removeIf([](const HYSourceGroup& group) { return group.sources.isEmpty(); });
    }
    QStringList keys;
    for (const HYSourceGroup& group : groups) keys.append(group.groupItem->identifier);
    setRows(*outlineView->invisibleRootItem(), keys);
    for (int i = 0; i < groups.size(); ++i) {
        QTreeWidgetItem& row = *outlineView->topLevelItem(i);
        keys.clear();
        for (const auto& source : groups[i].sources) keys.append(source->identifier());
        setRows(row, keys);
        mirror(row, groups[i].groupItem->isExpanded());
        row.setText(Name, groups[i].groupItem->name());
        row.setFont(Name, themeFont(Font::Header));
        for (int k = 0; k < keys.size(); ++k) fill(*row.child(k), *groups[i].sources[k]);
    }
}

void HYSourcesPerformanceMonitorWindowController::mirror(QTreeWidgetItem& row, bool isExpanded) {
    if (isMirroring_ || row.text(Name).isEmpty())
        row.setExpanded(isExpanded || (showOnlyLiveSources() && !isMirroring_));
}

void HYSourcesPerformanceMonitorWindowController::fill(QTreeWidgetItem& row, const HYSource& source) {
    const QVariantMap data = source.getPerformanceData();
    const auto filters = source.filters();
    QStringList keys;
    for (const auto& filter : filters) keys.append(filter->identifier());
    setRows(row, keys);
    mirror(row, source.isExpanded());

    row.setText(Name, source.name());
    row.setIcon(Name, source.sourceRepositoryIcon());
    row.setText(SourceState, stateText(source.tallyState()));
    row.setText(FPS, numberText(data["FPS"], 1));
    row.setText(ExpectedFPS, numberText(data["FPSExpected"], 1));
    row.setText(RenderTime, numberText(data["FiltersRenderTime"], 2, 1000, " ms"));
    row.setData(RenderLoad, LoadRole, data["FiltersRenderLoad"]);
    row.setText(DroppedFrames, numberText(data["DroppedFrames"], 0));
    row.setText(DroppedFramesByFiltering, numberText(data["DroppedFramesByFiltering"], 0));
    row.setText(VideoSize, data["VideoSize"].toString());
    row.setText(AudioSampleRate, audioText(data));

    static const QIcon filterImage = imageNamed("FxButton", {}, textColor(Tone::Secondary));
    const QVariantMap times = data["Filters"].toMap()["FilterRenderTime"].toMap();
    for (int i = 0; i < filters.size(); ++i) {
        QTreeWidgetItem& child = *row.child(i);
        const QVariantMap own = times[keys[i]].toMap();
        child.setIcon(Name, filterImage);
        child.setText(Name, filters[i]->compositionTemplate() ? filters[i]->compositionTemplate()->name() : QString());
        child.setText(RenderTime, numberText(own["FilterRenderTime"], 2, 1000, " ms"));
        child.setData(RenderLoad, LoadRole, own["FilterRenderLoad"]);
    }
}

} // namespace vela
