#pragma once

#include "platform/capture/CameraFormat.h"
#include "platform/capture/v4l2/V4L2Node.h"

#include <linux/videodev2.h>
#include <span>

namespace vela {

class CaptureRun;

// One use of a camera, from setting its format to giving its buffers back.
class V4L2Stream {
public:
    explicit V4L2Stream(const V4L2Node& node) : node_(node) {}
    ~V4L2Stream();
    V4L2Stream(const V4L2Stream&) = delete;

    Result<void> start(const CameraFormat& format, MediaTime frameDuration);
    // Until the run is interrupted or the camera fails.
    Result<void> deliverTo(CaptureRun& run);

private:
    bool setFormat(const CameraFormat& format, MediaTime frameDuration);
    bool mapBuffers();
    // Of the buffers that are filled, takes the newest and gives the others back.
    Result<std::optional<v4l2_buffer>> takeNewest();

    const V4L2Node& node_;
    v4l2_pix_format format_{};
    MediaTime frameDuration_;
    std::vector<std::span<uint8_t>> buffers_;
    bool isOn_ = false;
};

} // namespace vela
