#include "app/base/shell/network/HYNetworkEndpoint.h"

#include "platform/threads/MainThread.h"

#include <cmath>

namespace vela {

namespace {

double fullScaleFor(double rate) {
    static constexpr double bandwidthSteps[] = {1,   2,    5,    10,   25,   50,   100,  150,  250,  500,
                                                750, 1000, 1250, 1500, 2000, 2500, 5000, 7500, 10000};
    auto* step = std::ranges::lower_bound(bandwidthSteps, rate);
    return step != std::end(bandwidthSteps) ? *step : std::ceil(rate / 5000) * 5000;
}

// A counter that has become smaller began anew.
double rateOf(quint64 before, quint64 now, double seconds) {
    return now < before ? 0 : double(now - before) / seconds * 8 / 1'000'000;
}

} // namespace

HYNetworkEndpoint::HYNetworkEndpoint(const QString& interfaceName, const QString& ipAddress, HYNetworkIPType ipType,
                                     HYNetworkHardwareType hardwareType, int movingAverageCapacity)
    : interfaceName(interfaceName),
      ipType(ipType),
      hardwareType(hardwareType),
      ipAddress(this, "ipAddress", ipAddress),
      displayName(this, "displayName", interfaceName),
      uploadHistory(this, "uploadHistory", QList<double>(movingAverageCapacity)),
      downloadHistory(this, "downloadHistory", QList<double>(movingAverageCapacity)),
      historyCapacity_(movingAverageCapacity) {}

void HYNetworkEndpoint::updateWithTotalBytesReceived(quint64 received, quint64 sent, double timeInterval) {
    if (!(timeInterval > 0)) return;
    const double download = rateOf(lastTotalBytesReceived_, received, timeInterval);
    const double upload = rateOf(lastTotalBytesSent_, sent, timeInterval);
    lastTotalBytesReceived_ = received;
    lastTotalBytesSent_ = sent;
    if (!std::exchange(hasPreviousSample_, true)) return;
    dispatch_async_to_main_if_needed([weak = weakOf(this), download, upload] {
        if (auto self = weak.lock()) self->show(download, upload);
    });
}

void HYNetworkEndpoint::show(double download, double upload) {
    auto append = [this](Property<QList<double>>& history, double sample) {
        QList<double> samples = history;
        samples.append(sample);
        history = samples.mid(std::max<qsizetype>(0, samples.size() - historyCapacity_));
    };
    currentDownloadMegabitsPerSecond = download;
    currentUploadMegabitsPerSecond = upload;
    append(downloadHistory, download);
    append(uploadHistory, upload);
}

void HYNetworkEndpoint::updateMaximumIfNeeded() {
    const double rate = std::max(currentDownloadMegabitsPerSecond(), currentUploadMegabitsPerSecond());
    if (rate > maximumBandwidthMegabitsPerSecond()) maximumBandwidthMegabitsPerSecond = fullScaleFor(rate);
}

} // namespace vela
