#include "app/window/mixer/graph/HYDataModelGraphView.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/core/audio/devices/HYDeviceAudioSourceCoreAudioDeviceSubgraph.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/core/show/Show.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/window/mixer/graph/GraphRows.h"
#include "platform/ui/Button.h"
#include "platform/ui/SegmentedControl.h"

#include <QScrollArea>

namespace vela {

namespace {

using enum GraphRows::Style;
using Fill = std::function<void(GraphRows&)>;

Fill withShow(const Weak<Show>& weak, std::function<void(GraphRows&, const Show&)> fill) {
    return [weak, fill = std::move(fill)](GraphRows& rows) {
        if (const auto show = weak.lock()) fill(rows, *show);
    };
}

QString flag(bool is) {
    return is ? "true" : "false";
}

QString volume(double value) {
    return QString::number(value, 'f', 2);
}

QString mixText(const Show& show, uint32_t mix) {
    const auto configuration = show.audioMixer->configurationForMix(mix);
    return QString::number(mix) + " - " + (configuration ? configuration->title() : QString());
}

void addSource(GraphRows& rows, const Show& show, const Ref<HYSource>& source) {
    rows.addRow("Name:", source->name(), Headline);
    rows.addRow("Identifier:", source->identifier());
    rows.addRow("TypeIdentifier:", source->typeIdentifier());
    if (source->hasKey("connectedToPeer")) { // a partner call
        rows.addRow("Partner hears Mix ID:",
                    mixText(show, source->valueForKeyPath("audioProviderSettings.audioMix").toUInt()));
        rows.addRow("Connected To Peer:", source->valueForKey("connectedToPeer").toBool() ? "Yes" : "No");
    }
    const auto audible = AudibleSource::audioSourceOf(source);
    if (const auto device =
            audible ? std::dynamic_pointer_cast<HYDeviceAudioSourceCoreAudioDeviceSubgraph>(audible->subgraph())
                    : nullptr) {
        rows.addRow("Device-ID:", device->deviceIdentifier());
        rows.addRow("Bus-number:", QString::number(device->busNumber));
    }
    rows.addGap();
}

void addDestination(GraphRows& rows, const Show& show, const HYOutputDestination& output) {
    static const QStringList states{"Off", "Preview", "LiveStartUp", "Live", "Shutdown"};
    const auto settings = std::dynamic_pointer_cast<HYWriterOutputDestinationSettings>(output.settings());
    const auto provider = settings ? settings->audioProvider() : nullptr;
    const int state = int(output.liveState());
    rows.addRow("Name:", output.title(), Headline);
    rows.addRow("Mix:", output.settings() ? mixText(show, provider ? provider->audioMix() : HYAudioNoMix) : "-");
    rows.addRow("Live-State:", QString::number(state) + " - " + states.value(state));
    rows.addGap();
}

void addAudioGraph(GraphRows& rows, const Show& show) {
    QStringList active;
    for (const uint32_t mix : show.audioMixer->activeMixes()) active += QString::number(mix);
    rows.addRow("Available Mixes:", QString::number(show.audioMixer->availableMixes()), Plain);
    rows.addRow("Master Mix ID:", QString::number(show.audioMixer->masterMixID()), Plain);
    rows.addRow("Active Mixes:", active.join(' '));
}

void addMix(GraphRows& rows, const HYAudioMixConfiguration& mix) {
    const auto solo = std::dynamic_pointer_cast<HYSource>(mix.soloSource());
    rows.addRow("Title:", mix.titleIncludingMuted());
    rows.addRow("Identifier:", mix.identifier());
    rows.addRow("Public:", flag(mix.isPublic()));
    rows.addRow("Persisted:", flag(mix.isPersisted()));
    rows.addRow("MM Layer Vol:", flag(mix.followsMasterMixLayerVolumes()));
    rows.addRow("MM Output Vol:", flag(mix.followsMasterMixOutputVolume()));
    rows.addRow("Output Vol:", volume(mix.outputVolume()));
    rows.addRow("Dynamics:", flag(mix.dynamicsEffectIsEnabled()));
    rows.addRow("Solo Active:", flag(mix.soloActive()));
    rows.addRow("Solo Source:", solo ? solo->name() : "-");
    rows.addRow("Minus Sources:", QStringList(mix.minusSourceIdentifiers().values()).join(' '));
    rows.addGap();
    rows.addHeadline("Layer Representations");
    for (const auto& layer : mix.layerRepresentations()) {
        rows.addRow("Identifier:", layer->layerIdentifier());
        rows.addRow("Volume:", volume(layer->volume()));
        rows.addRow("Mute:", flag(layer->mute()));
        rows.addRow("Solo:", flag(layer->solo()));
        rows.addGap();
    }
}

void addMixes(GraphRows& rows, const Show& show) {
    for (const uint32_t id : show.audioMixer->activeMixes())
        if (const auto mix = show.audioMixer->configurationForMix(id))
            rows.addGroup(QString::number(id) + " - " + mix->titleIncludingMuted(), false,
                          [weak = std::weak_ptr(mix)](GraphRows& body) {
                              if (const auto mix = weak.lock()) addMix(body, *mix);
                          });
}

QScrollArea* newColumn() {
    auto* area = new QScrollArea;
    area->setWidgetResizable(true);
    area->setFrameShape(QFrame::NoFrame);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    return area;
}

void showGroups(QScrollArea& column, const std::pair<QString, Fill>& upper, const std::pair<QString, Fill>& lower) {
    auto* rows = new GraphRows;
    rows->setContentsMargins(10, 10, 10, 10);
    rows->addGroup(upper.first, true, upper.second);
    rows->addDivider();
    rows->addGroup(lower.first, true, lower.second);
    column.setWidget(rows);
}

QWidget* newLine(Qt::Orientation orientation) {
    auto* line = new HYThemeView(HYTheme::sharedTheme().wellColor);
    orientation == Qt::Horizontal ? line->setFixedHeight(1) : line->setFixedWidth(1);
    return line;
}

} // namespace

HYDataModelGraphView::HYDataModelGraphView(const Ref<Show>& show, std::function<void()> refresh)
    : show_(show), entries_(newColumn()) {
    auto* filter = new SegmentedControl;
    filter->addSegment("All");
    filter->addSegment("Audio only");
    filter->selectExactlyThisSegment(int(SelectionType::AudioOnly));
    connect(filter, &SegmentedControl::pressed, this,
            [this, filter] { showEntries(SelectionType(filter->selectedSegment())); });
    Button* again = symbolButton("IconReload", {}, "Refresh");
    again->setObjectName("refresh");
    connect(again, &Button::clicked, this, std::move(refresh), Qt::QueuedConnection); // it replaces this view
    auto* bar = new QHBoxLayout;
    bar->setContentsMargins(10, 10, 10, 10);
    bar->addWidget(filter);
    bar->addStretch();
    bar->addWidget(again);

    QScrollArea* engine = newColumn();
    showGroups(*engine, {"Audio Graph", withShow(show_, addAudioGraph)},
               {"Mix Configurations", withShow(show_, addMixes)});
    showEntries(SelectionType::AudioOnly);
    auto* columns = new QHBoxLayout;
    columns->addWidget(entries_, 1);
    columns->addWidget(newLine(Qt::Vertical));
    columns->addWidget(engine, 1);

    auto* all = new QVBoxLayout(this);
    all->setContentsMargins(0, 0, 0, 0);
    all->setSpacing(0);
    all->addLayout(bar);
    all->addWidget(newLine(Qt::Horizontal));
    all->addLayout(columns, 1);
}

void HYDataModelGraphView::showEntries(SelectionType filter) {
    const bool showsAll = filter == SelectionType::All;
    const auto addSources = [showsAll](GraphRows& rows, const Show& show) {
        for (const auto& source : show.sourceRepository->sources())
            if (showsAll || AudibleSource::audioSourceOf(source)) addSource(rows, show, source);
    };
    const auto addDestinations = [showsAll](GraphRows& rows, const Show& show) {
        for (const auto& output : show.outputDestinationManager->toArray())
            if (showsAll || (output->settings() && output->settings->hasAudio())) addDestination(rows, show, *output);
    };
    const QString prefix = showsAll ? "" : "Audio ";
    showGroups(*entries_, {prefix + "Sources", withShow(show_, addSources)},
               {prefix + "Destinations", withShow(show_, addDestinations)});
}

} // namespace vela
