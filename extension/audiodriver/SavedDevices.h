#pragma once

#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"

namespace vela {

// The capture devices that the user has made, kept in a file while no driver runs. Damaged ones are left out.
std::vector<HYAudioSharedMemoryRingBufferClient> savedCaptureDevices();
void saveCaptureDevices(const std::vector<HYAudioSharedMemoryRingBufferClient>& devices);

} // namespace vela
