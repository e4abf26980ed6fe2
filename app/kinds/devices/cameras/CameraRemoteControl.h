#pragma once

#include <QVariant>

// A camera's exposure, focus, white balance and torch, as remote control sees them. Other devices have none.

namespace vela {

class NMMCaptureDevice;

void addCameraParameterDescriptions(QVariantList& descriptions);
void addCameraAPIData(const NMMCaptureDevice& device, QVariantMap& attributes);
// Modes that are unknown, or that the camera lacks, change nothing.
void updateCameraWithAPIData(NMMCaptureDevice& device, const QVariantMap& attributes);

} // namespace vela
