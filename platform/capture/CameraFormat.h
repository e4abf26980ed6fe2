#pragma once

#include "platform/frames/MediaTime.h"
#include "platform/frames/PixelBuffer.h"

namespace vela {

// Most cameras name single rates: then both durations are the same.
struct FrameRateRange {
    MediaTime minFrameDuration, maxFrameDuration;

    double maxFrameRate() const { return 1 / minFrameDuration.seconds(); }
    double minFrameRate() const { return 1 / maxFrameDuration.seconds(); }
    bool operator==(const FrameRateRange&) const = default;
};

// One way in which a camera can send.
struct CameraFormat {
    // What the camera sends, and the pixel buffers that it arrives in.
    static constexpr uint32_t YUYV = fourCharCode("yuvs"), UYVY = fourCharCode("2vuy"); // UYVY
    static constexpr uint32_t NV12 = fourCharCode("420v"), I420 = fourCharCode("y420"); // NV12
    static constexpr uint32_t MotionJPEG = fourCharCode("dmb1");                        // BGRA

    QSize dimensions;
    uint32_t subtype = 0; // 0: no format
    int fieldCount = 1;
    QList<FrameRateRange> videoSupportedFrameRateRanges; // the fastest first; empty when the camera names none

    bool operator==(const CameraFormat&) const = default;
};

// A socket of a capture card.
struct CameraInputSource {
    QString inputSourceID, localizedName;
    bool operator==(const CameraInputSource&) const = default;
};

enum class CameraControl { Exposure, Focus, WhiteBalance, Torch };
// The modes of the first three controls, and of the torch, as they are stored.
enum CameraMode : int { ModeLocked = 0, ModeAuto = 1, ModeContinuousAuto = 2 };
enum TorchMode : int { TorchOff = 0, TorchOn = 1, TorchAuto = 2 };

} // namespace vela
