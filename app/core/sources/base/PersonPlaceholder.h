#pragma once

#include "app/core/rendering/NMVideoFrame.h"

namespace vela {

// Head and shoulders: stands for somebody who is not there.
VideoFrameRef personPlaceholder();

} // namespace vela
