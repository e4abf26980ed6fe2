#pragma once

#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/kinds/writers/files/FileOutputSettings.h"
#include "platform/threads/HostClock.h"

namespace vela {

// An output that writes files. Its settings are FileOutputSettings.
class FileOutputDestination : public HYWriterOutputDestination {
public:
    using HYWriterOutputDestination::HYWriterOutputDestination;
    QString errorRecoveryMessage() const override;
    bool isActive() const override { return askedDiskAt_.has_value() || HYWriterOutputDestination::isActive(); }

protected:
    // The start conditions, with a fresh look at the disk. When it is the folder that fails, the operator is told. A
    // disk may have to wake up: then this is false, and `again` is called when it answers, or after some seconds.
    bool mayStart(Block again);
    void stopWaitingForDisk();
    virtual void cannotBegin(const Error& problem) { logError(problem); }

private:
    Timer wakingDisk_;
    std::optional<Clock::time_point> askedDiskAt_; // while it waits for the disk
};

} // namespace vela
