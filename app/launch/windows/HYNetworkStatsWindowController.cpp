#include "app/launch/windows/HYNetworkStatsWindowController.h"

#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/windows/SharedWindows.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/views/HYGraphView.h"

#include <QCollator>
#include <QGridLayout>
#include <QLabel>
#include <QScrollArea>
#include <algorithm>

namespace vela {

namespace {

const bool added = addMenuEntry({"Window", 20, "Network Status", "showNetworkStats:"},
                                [](const ActionSender&) { showWindowOf(HYNetworkStatsWindowController::shared()); });

constexpr const char* kinds[] = {"Unknown", "Ethernet", "Wi-Fi", "Loopback", "Other"};
constexpr QSize leastSize(500, 200);
constexpr int titleWidth = 70, besideRows = 28; // margins and scroll bar

} // namespace

HYNetworkStatsWindowController& HYNetworkStatsWindowController::shared() {
    static auto& controller = *new Ref<HYNetworkStatsWindowController>(make<HYNetworkStatsWindowController>());
    return *controller;
}

QWidget* HYNetworkStatsWindowController::loadWindow() {
    auto* window = new QWidget;
    window->setWindowTitle("Network Status");
    QPalette palette = window->palette();
    palette.setColor(QPalette::Window, HYTheme::sharedTheme().windowContentBackgroundColor);
    window->setPalette(palette);
    window->setMinimumSize(leastSize);
    window->resize(leastSize);
    auto* list = new QWidget;
    rows_ = new QVBoxLayout(list);
    rows_->setContentsMargins(8, 4, 8, 4);
    rows_->setSpacing(0);
    rows_->addStretch();
    auto* scroll = new QScrollArea;
    scroll->setFrameShape(QFrame::NoFrame);
    scroll->setWidgetResizable(true);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidget(list);
    auto* column = new QVBoxLayout(window);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(scroll);
    endpointsToken_ =
        HYNetworkMonitor::sharedMonitor().observe(this, "networkEndpoints", [this](const Change&) { updateRows(); });
    return window;
}

void HYNetworkStatsWindowController::showWindow() {
    if (!isWindowLoaded()) setFrameAutosaveName("HYNetworkMonitorWindowFrame");
    if (!isVisible()) {
        HYNetworkMonitor& monitor = HYNetworkMonitor::sharedMonitor();
        monitor.stopMonitoring();
        monitor.clearAllEndpoints();
        monitor.startMonitoring();
    }
    WindowController::showWindow();
}

void HYNetworkStatsWindowController::windowWillClose() {
    HYNetworkMonitor::sharedMonitor().stopMonitoring();
}

QList<Ref<HYNetworkEndpoint>> HYNetworkStatsWindowController::sorted(QList<Ref<HYNetworkEndpoint>> endpoints) {
    QCollator byName;
    std::stable_sort(endpoints.begin(), endpoints.end(), [&](const auto& a, const auto& b) {
        if (a->isPrimary() != b->isPrimary()) return a->isPrimary();
        return byName.compare(a->interfaceName, b->interfaceName) < 0;
    });
    return endpoints;
}

// An interface that comes back is a new endpoint, and gets a new row.
void HYNetworkStatsWindowController::updateRows() {
    const auto endpoints = sorted(HYNetworkMonitor::sharedMonitor().networkEndpoints());
    if (!rows_) return;
    if (endpoints != shown_) {
        shown_ = endpoints;
        while (rows_->count() > 1) { // the last is the space below
            QLayoutItem* item = rows_->takeAt(0);
            delete item->widget();
            delete item;
        }
        int needed = leastSize.width(); // larger letters need more
        for (int i = 0; i < endpoints.size(); ++i) {
            auto* row = new NetworkEndpointRowView(endpoints[i]);
            rows_->insertWidget(i, row);
            needed = std::max(needed, row->minimumSizeHint().width() + besideRows);
        }
        window()->setMinimumWidth(needed);
    }
    for (int i = 0; i < endpoints.size(); ++i)
        static_cast<NetworkEndpointRowView*>(rows_->itemAt(i)->widget())->updateNames();
}

NetworkEndpointRowView::NetworkEndpointRowView(const Ref<HYNetworkEndpoint>& endpoint) : endpoint_(endpoint) {
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(8, 8, 8, 8);
    row->setSpacing(12);
    row->addWidget(makeNames(), 0, Qt::AlignTop);

    auto* graphs = new QGridLayout;
    graphs->setHorizontalSpacing(8);
    graphs->setVerticalSpacing(16);
    graphs->setColumnStretch(0, 1);
    row->addLayout(graphs, 1);
    struct Direction {
        const char* title;
        Property<QList<double>>& history;
        Property<double>& rate;
    };
    int line = 0;
    for (const auto& [title, history, rate] :
         {Direction{"Upload", endpoint->uploadHistory, endpoint->currentUploadMegabitsPerSecond},
          Direction{"Download", endpoint->downloadHistory, endpoint->currentDownloadMegabitsPerSecond}}) {
        auto* graph = new HYGraphView;
        graph->setFixedHeight(50);
        graph->setMinimumWidth(60);
        auto* now = new Label({}, Font::Note);
        auto* texts = new QVBoxLayout;
        texts->setSpacing(2);
        for (QLabel* text : {new Label(title, Font::Note, Tone::Secondary), now}) {
            text->setFixedWidth(std::max(60, text->fontMetrics().horizontalAdvance("10000.0 Mbps")));
            text->setAlignment(Qt::AlignRight);
            texts->addWidget(text);
        }
        texts->addStretch();
        graphs->addWidget(graph, line, 0);
        graphs->addLayout(texts, line++, 1);

        // The history changes last, when the rate is known.
        const auto show = [graph, now, endpoint = endpoint.get(), &rate = rate](const QList<double>& values) {
            graph->numberOfDataPoints = int(values.size());
            graph->setMaxValue(endpoint->maximumBandwidthMegabitsPerSecond());
            graph->updateWith(values);
            now->setText(QString::number(rate(), 'f', 1) + " Mbps");
        };
        show(history());
        tokens_.push_back(history.observe(endpoint.get(), show));
    }
}

void NetworkEndpointRowView::updateNames() {
    name_->setText(endpoint_->displayName());
    addresses_->setText(endpoint_->ipAddress().replace(", ", "\n"));
}

QWidget* NetworkEndpointRowView::makeNames() {
    auto* names = new QWidget;
    auto* column = new QVBoxLayout(names);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(8);
    name_ = new Label({}, Font::Name);
    column->addWidget(name_);
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(8);
    grid->setVerticalSpacing(4);
    grid->setColumnStretch(1, 1);
    addresses_ = wrappingLabel({}, Font::Note, Tone::Primary);
    // The addresses are equally wide in all rows, with room for the longest one.
    const int address = addresses_->fontMetrics().horizontalAdvance("0000:0000:0000:0000:0000:0000:0000:0000");
    names->setFixedWidth(std::max(250, titleWidth + grid->horizontalSpacing() + address));
    int line = 0;
    for (const auto& [title, value] :
         {std::pair<QString, QLabel*>("Interface:", new Label(endpoint_->interfaceName, Font::Note)),
          {"Hardware:", new Label(kinds[int(endpoint_->hardwareType)], Font::Note)},
          {"IP:", addresses_}}) {
        auto* label = new Label(title, Font::Note, Tone::Secondary);
        label->setMinimumWidth(titleWidth);
        label->setAlignment(Qt::AlignRight | Qt::AlignTop);
        grid->addWidget(label, line, 0, Qt::AlignTop);
        value->setTextInteractionFlags(Qt::TextSelectableByMouse);
        grid->addWidget(value, line++, 1);
    }
    column->addLayout(grid);
    column->addStretch();
    return names;
}

} // namespace vela
