#include "libs/ndi/NDIInformation.h"

#include "platform/vendors/ndi/NDILibrary.h"

namespace vela {

bool NDIInformation::NDIIsAvailable() {
    return NDIRuntime::shared() != nullptr;
}

QString NDIInformation::unavailableReason() {
    if (NDIIsAvailable()) return {};
    return NDILibrary::isBeyondProcessor()
               ? QStringLiteral(
                     "The CPU of this system is not capable of running NDI®. Support for SSE4.1 is required.")
               : QStringLiteral("NDI® is not available: get its runtime from ndi.video.");
}

QString NDIInformation::APIVersion() {
    const auto runtime = NDIRuntime::shared();
    return runtime ? runtime->version() : QString();
}

QString NDIInformation::APIShortVersion() {
    const QString version = APIVersion();
    return version.mid(std::max(version.lastIndexOf(' '), version.lastIndexOf('\t')) + 1);
}

} // namespace vela
