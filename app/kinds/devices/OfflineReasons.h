#pragma once

#include <QString>
#include <functional>

namespace vela {

class NMMCaptureDevice;

// For whoever brings the driver or runtime of a family of devices. The function gets an offline device, of which only
// the stored record is known. If that is one of its family and the driver is missing, it tells the user why; else it
// answers an empty text. Added before the program starts.
bool addOfflineReason(std::function<QString(const NMMCaptureDevice&)> reason);

// Why the device can't come back on this machine. Empty for one that is connected, or merely unplugged.
QString offlineReasonForDevice(const NMMCaptureDevice& device);

} // namespace vela
