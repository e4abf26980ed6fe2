#pragma once

#include "platform/object/Value.h"

#include <QVariant>

// A camera's exposure, focus, white balance and torch, as remote control sees them. Other devices have none.

namespace vela {

class HYDevice;
class NMMCaptureDevice;
class Show;

void addCameraParameterDescriptions(QVariantList& descriptions);
void addCameraAPIData(const NMMCaptureDevice& device, QVariantMap& attributes);
// Sets it for that show. Modes that are unknown, or that the camera lacks, change nothing, and nothing is set while
// another show is on air with it.
void updateCameraWithAPIData(HYDevice& device, const Ref<Show>& show, const QVariantMap& attributes);

} // namespace vela
