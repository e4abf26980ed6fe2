// The modes of a camera in the controls of its driver.
#pragma once

#include "platform/capture/CameraFormat.h"
#include "platform/capture/v4l2/V4L2Node.h"

namespace vela {

// Ascending.
QList<int> readSupportedModes(const DriverCall& driver, CameraControl control);
int readMode(const DriverCall& driver, CameraControl control);
Result<void> writeMode(const DriverCall& driver, CameraControl control, int mode);

} // namespace vela
