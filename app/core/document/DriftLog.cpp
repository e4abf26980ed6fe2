#include "app/core/document/DriftLog.h"

#include "platform/threads/HostClock.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"

#include <QDateTime>
#include <QDir>
#include <unistd.h>

namespace vela {

namespace {

void print(const QString& line) {
    std::fprintf(stderr, "\n%s\n", qPrintable(line));
}

double secondsOf(const EngineDrift& drift) {
    return drift.referenceHostTime() ? drift.seconds() : 0;
}

} // namespace

void DriftLog::reportDriftMeasurement() const {
    uint64_t reference = audio_->referenceHostTime();
    if (!reference) reference = rendering_->referenceHostTime();
    Alert alert("Drift Measurement", "Drift measurement has not been started.");
    if (reference) {
        alert.messageText = "Drift Measurement Report";
        alert.informativeText =
            QString::asprintf("Measurement duration: %.2f seconds\nRendering engine drift: %.2f seconds\nAudio engine "
                              "drift: %.2f seconds",
                              hostSeconds() - double(reference) / 1e9, secondsOf(*rendering_), secondsOf(*audio_));
    }
    alert.show();
}

void DriftLog::resetDriftMeasurement() {
    rendering_->restart();
    audio_->restart();
}

void DriftLog::startDriftLogging(const QString& folder, Seconds interval) {
    if (file_.isOpen()) {
        beep();
        return print("Drift logging is already running.");
    }
    QDir().mkpath(folder);
    file_.setFileName(folder + "/DriftLog_" + QDateTime::currentDateTime().toString("yyyy_MM_dd_HH_mm_ss") + ".csv");
    if (!file_.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) {
        beep();
        return print(
            QStringLiteral("Drift logging could not write to %1: %2").arg(file_.fileName(), file_.errorString()));
    }
    file_.write("Timestamp,ElapsedSeconds,RenderingDriftSeconds,AudioDriftSeconds\n");
    startSeconds_ = hostSeconds();
    timer_ = Timer(Queue::main(), interval, [this] { writeSample(); });
    print("Drift logging started to " + file_.fileName());
}

void DriftLog::writeSample() {
    const QString now = QDateTime::currentDateTime().toString("yyyy/MM/dd HH:mm:ss");
    file_.write(QString::asprintf("\"%s\",%.2f,%.2f,%.2f\n", qPrintable(now), hostSeconds() - startSeconds_,
                                  secondsOf(*rendering_), secondsOf(*audio_))
                    .toUtf8());
    ::fdatasync(file_.handle());
}

void DriftLog::stopDriftLogging() {
    timer_ = {};
    if (!file_.isOpen()) return;
    file_.close();
    print("Drift logging stopped. File saved to " + file_.fileName());
}

} // namespace vela
