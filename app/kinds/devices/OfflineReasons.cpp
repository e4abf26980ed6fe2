#include "app/kinds/devices/OfflineReasons.h"

#include "app/kinds/devices/NMMCaptureDevice.h"

namespace vela {

namespace {

auto& reasons() {
    static std::vector<std::function<QString(const NMMCaptureDevice&)>> all;
    return all;
}

} // namespace

bool addOfflineReason(std::function<QString(const NMMCaptureDevice&)> reason) {
    reasons().push_back(std::move(reason));
    return true;
}

QString offlineReasonForDevice(const NMMCaptureDevice& device) {
    if (device.connected()) return {};
    for (const auto& reason : reasons())
        if (QString text = reason(device); !text.isEmpty()) return text;
    return {};
}

} // namespace vela
