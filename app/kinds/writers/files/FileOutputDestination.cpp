#include "app/kinds/writers/files/FileOutputDestination.h"

namespace vela {

QString FileOutputDestination::errorRecoveryMessage() const {
    return QStringLiteral(
        "Make sure that the selected location is writable and the device has enough space avaialble.");
}

bool FileOutputDestination::mayStart() {
    if (!isInShow()) return false;
    const Error problem = std::static_pointer_cast<FileOutputSettings>(settings())->prepareFolder();
    if (problem) logError(problem);
    return !problem && verifyStartConditions();
}

} // namespace vela
