#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/FigureLabel.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/views/HYGraphView.h"
#include "app/base/uikit/values/HYMovingAverage.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestination.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "libs/mediawriters/rtmp/NMMORTMPWriter.h"
#include "libs/mediawriters/rtmp/RtmpStream.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Views.h"

#include <QLineEdit>
#include <QVBoxLayout>

namespace vela {

namespace {

using State = StatusLine::State;

constexpr int smoothing = 3, graphPoints = 60;

const HYMovieUtilities& formats() {
    return HYMovieUtilities::sharedUtilities();
}

// The last minute of a figure, below its caption and the value that reaches the top.
class Graph : public QWidget {
public:
    explicit Graph(const QString& caption) {
        auto* head = new QHBoxLayout;
        head->addWidget(new Label(caption, Font::Note, Tone::Secondary), 1);
        head->addWidget(scale_);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(0, 0, 0, 0);
        column->setSpacing(2);
        column->addLayout(head);
        column->addWidget(graph_);
        graph_->setFixedHeight(40);
    }

    void showValues(const QList<double>& values, const std::function<QString(double)>& text) {
        const double top = formats().roundUpBandwidth(values.isEmpty() ? 0 : std::ranges::max(values));
        graph_->setMaxValue(top);
        graph_->updateWith(values);
        scale_->setText(top > 1 ? text(top) : QString());
    }

private:
    Label* const scale_ = new Label({}, Font::Note, Tone::Secondary);
    HYGraphView* const graph_ = new HYGraphView;
};

class HYStreamStatusViewController : public OutputStatusViewController {
public:
    explicit HYStreamStatusViewController(const Ref<HYStreamWriterOutputDestination>& output) : output_(output) {
        addAction("showBroadcastServer:", [this](auto&) { openURL(QUrl(watchURL())); });
        addAction("setAvarageBitRate:", [this](auto&) {
            const double rate = std::clamp(debugBitRate_->text().toDouble(), 0.0, 2e6) * 1000;
            if (const auto writer = output_->streamWriter()) writer->updateAvarageBitRate(quint64(rate));
        });
    }

private:
    QWidget* loadView() override {
        Form form(this);
        form.wide(makeFigures());
        form.wide(rateGraph_ = new Graph("Sent")).add(backlogGraph_ = new Graph("Waiting to be sent"));
        form.row("Network:", network_ = new StatusLine("streamStatusMessage"));
        form.row("Encoder:", encoder_ = new StatusLine("encoderStatusMessage"));
        form.row({}, description_ = wrappingLabel());
        openButton_ =
            form.row("Public URL:", watchURL_ = new Label).addButton("Open", "showBroadcastServer:").control();
        if (const auto service = output_->streamSettings()->selectedStreamingService())
            if (const auto details = viewFor(service, StatusRole)) form.child(details);
        if (UserDefaults::standard().boolValue("Debug"))
            form.row("Data rate:", debugBitRate_ = new QLineEdit)
                .addUnit("kBit/s")
                .addButton("Set", "setAvarageBitRate:");
        form.wide(levelMeter(output_->audioProvider()));
        return form.view();
    }

    QWidget* makeFigures() {
        auto* figures = new FigureGrid;
        rate_ = figures->add("Data rate");
        averageRate_ = figures->add("Average");
        total_ = figures->add("Sent");
        frameRate_ = figures->add("Frame rate");
        dropped_ = figures->add("Dropped");
        reconnects_ = figures->add("Reconnects");
        configuredRate_ = figures->add("Configured");
        adjustedRate_ = figures->add("Adjusted");
        encodedRate_ = figures->add("Encoded");
        return figures;
    }

    QString watchURL() const {
        const auto service = output_->streamSettings()->selectedStreamingService();
        return service ? service->streamRTMPSettings->broadcastServerUrlString() : QString();
    }

    void updateStatus() override {
        const auto settings = output_->streamSettings();
        watchURL_->setText(watchURL().isEmpty() ? "(not available)" : watchURL());
        openButton_->setEnabled(!watchURL().isEmpty());
        reconnects_->setText(settings->shouldSelectedStreamingServiceAutomaticallyReconnect()
                                 ? QString::number(settings->automaticReconnectionCounter())
                                 : "-");
        const auto writer = output_->streamWriter();
        if (!writer) { // what the last connection told is over
            for (FigureLabel* rate : {rate_, encodedRate_}) rate->setText(formats().displayValueForBitrate(0));
            encoder_->setStatus(State::None, "Waits for the connection.");
            return network_->setStatus(State::Unavailable, "Not connected.");
        }

        const auto& statistics = writer->statisticsDictionary();
        if (const auto service = settings->selectedStreamingService())
            description_->setText((statistics.encoderHardwareAccelerated() ? "Hardware, " : "Software, ") +
                                  service->streamAdvancedSettings->advancedStreamSettingsDescription());
        showStream(*writer->writer());
        showEncoder(statistics);
        showTrouble(*network_, *output_, "network");
        showTrouble(*encoder_, *output_, "speed");
    }

    void showStream(RtmpStream& stream) {
        const auto bitRate = [](double bytes) { return formats().displayValueForBitrate(int64_t(bytes * 8)); };
        const auto size = [](double bytes) { return formats().displayValueForFileSize(int64_t(bytes)); };
        stream.setPerformanceDataSize(graphPoints + smoothing);
        const auto rates = HYMovingAverage::averageDataPoints(stream.getPerformanceData(), smoothing, true);
        rateGraph_->showValues(rates.value_or(QList<double>()), bitRate);
        backlogGraph_->showValues(stream.getBufferSizeData(), size);
        rate_->setText(bitRate(stream.currentStreamRate()));
        averageRate_->setText(bitRate(stream.averageStreamRate()));
        total_->setText(size(double(stream.totalDataTransmittedSize())));
    }

    void showEncoder(const NMMOWriterStatisticsDictionary& statistics) {
        const auto figure = [&](const QString& key) { return int64_t(statistics.NSUIntergerForKey(key)); };
        const int64_t wanted = figure(kNMMOStatisticStreamRequestedAvarageBitRate);
        const int64_t current = figure(kNMMOStatisticStreamCurrentAvarageBitRate);
        configuredRate_->setText(formats().displayValueForBitrate(wanted));
        adjustedRate_->setText(formats().displayValueForBitrate(current));
        encodedRate_->setText(formats().displayValueForBitrate(figure(kNMMOStatisticEncoderOutputBytesPerSeconds) * 8));

        QPalette colors = adjustedRate_->palette();
        colors.setColor(adjustedRate_->foregroundRole(), current < 0.3 * wanted ? textColor(Tone::Error)
                                                         : current < wanted
                                                             ? HYTheme::sharedTheme().liveStateLiveStartUpColor
                                                             : textColor(Tone::Primary));
        adjustedRate_->setPalette(colors);

        dropped_->setText(
            QStringLiteral("%1 Frames")
                .arg(figure(kNMMOStatisticEncoderOutputDroppedFrames) + figure(kNMMOStatisticInputDroppedFrames)));
        const double encoded = statistics.encoderOutputFrameRate();
        frameRate_->setText(
            QString::asprintf("%.0f%%", encoded > 0 ? statistics.inputFrameRate() / encoded * 100 : 100));
    }

    const Ref<HYStreamWriterOutputDestination> output_;
    FigureLabel *rate_ = nullptr, *averageRate_ = nullptr, *total_ = nullptr, *frameRate_ = nullptr,
                *dropped_ = nullptr, *reconnects_ = nullptr, *configuredRate_ = nullptr, *adjustedRate_ = nullptr,
                *encodedRate_ = nullptr;
    Graph *rateGraph_ = nullptr, *backlogGraph_ = nullptr;
    StatusLine *network_ = nullptr, *encoder_ = nullptr;
    QLabel *description_ = nullptr, *watchURL_ = nullptr;
    QWidget* openButton_ = nullptr;
    QLineEdit* debugBitRate_ = nullptr;
};

const bool added = addView<HYStreamWriterOutputDestination, HYStreamStatusViewController>(StatusRole);

} // namespace

} // namespace vela
