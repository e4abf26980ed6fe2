#include "app/kinds/writers/files/FileOutputDestination.h"

#include <cerrno>

namespace vela {

QString FileOutputDestination::errorRecoveryMessage() const {
    return QStringLiteral(
        "Make sure that the selected location is writable and the device has enough space avaialble.");
}

bool FileOutputDestination::mayStart(Block again) {
    constexpr Seconds betweenLooks(0.5), longestWait(5);
    wakingDisk_ = {};
    if (!isInShow()) return false;
    const Error problem = std::static_pointer_cast<FileOutputSettings>(settings())->prepareFolder();
    const auto now = Clock::now();
    if (problem.code() == ETIMEDOUT && now - askedDiskAt_.value_or(now) < longestWait) {
        askedDiskAt_ = askedDiskAt_.value_or(now);
        wakingDisk_ = Timer::once(Queue::main(), betweenLooks, std::move(again));
        updateLiveState();
        return false;
    }
    askedDiskAt_.reset();
    if (problem) cannotBegin(problem);
    if (!problem && verifyStartConditions()) return true;
    updateLiveState();
    return false;
}

void FileOutputDestination::stopWaitingForDisk() {
    wakingDisk_ = {};
    if (std::exchange(askedDiskAt_, std::nullopt)) updateLiveState();
}

} // namespace vela
