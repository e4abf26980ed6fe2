#pragma once

#include "platform/threads/EngineDrift.h"
#include "platform/threads/Queue.h"

#include <QFile>

namespace vela {

// Tells how far the clocks of a show's pictures and sound have moved away from the host's. Main thread.
class DriftLog {
public:
    DriftLog(std::shared_ptr<EngineDrift> rendering, std::shared_ptr<EngineDrift> audio)
        : rendering_(std::move(rendering)), audio_(std::move(audio)) {}

    // In an alert.
    void reportDriftMeasurement() const;
    void resetDriftMeasurement();

    // A line of a new CSV file in that folder after each interval. While it runs, this only beeps.
    void startDriftLogging(const QString& folder, Seconds interval = Seconds(10));
    void stopDriftLogging();

private:
    void writeSample();

    const std::shared_ptr<EngineDrift> rendering_, audio_;
    QFile file_;
    double startSeconds_ = 0;
    Timer timer_;
};

} // namespace vela
