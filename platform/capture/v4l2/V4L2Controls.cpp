#include "platform/capture/v4l2/V4L2Controls.h"

#include <cerrno>
#include <linux/videodev2.h>

namespace vela {

namespace {

struct Setting {
    CameraControl control;
    int mode;
    uint32_t id;
    int value;
    uint32_t button = 0; // pressed afterwards
};

// Where a mode stands twice, the first that the driver has is used.
constexpr Setting settings[] = {
    {CameraControl::Exposure, ModeLocked, V4L2_CID_EXPOSURE_AUTO, V4L2_EXPOSURE_MANUAL},
    {CameraControl::Exposure, ModeContinuousAuto, V4L2_CID_EXPOSURE_AUTO, V4L2_EXPOSURE_AUTO},
    {CameraControl::Exposure, ModeContinuousAuto, V4L2_CID_EXPOSURE_AUTO, V4L2_EXPOSURE_APERTURE_PRIORITY},
    {CameraControl::Focus, ModeLocked, V4L2_CID_FOCUS_AUTO, 0},
    {CameraControl::Focus, ModeAuto, V4L2_CID_FOCUS_AUTO, 0, V4L2_CID_AUTO_FOCUS_START},
    {CameraControl::Focus, ModeContinuousAuto, V4L2_CID_FOCUS_AUTO, 1},
    {CameraControl::WhiteBalance, ModeLocked, V4L2_CID_AUTO_WHITE_BALANCE, 0},
    {CameraControl::WhiteBalance, ModeAuto, V4L2_CID_AUTO_WHITE_BALANCE, 0, V4L2_CID_DO_WHITE_BALANCE},
    {CameraControl::WhiteBalance, ModeContinuousAuto, V4L2_CID_AUTO_WHITE_BALANCE, 1},
    {CameraControl::Torch, TorchOff, V4L2_CID_FLASH_LED_MODE, V4L2_FLASH_LED_MODE_NONE},
    {CameraControl::Torch, TorchOn, V4L2_CID_FLASH_LED_MODE, V4L2_FLASH_LED_MODE_TORCH},
};

bool accepts(const DriverCall& driver, uint32_t id, int value) {
    v4l2_queryctrl query{.id = id};
    if (!driver(VIDIOC_QUERYCTRL, &query) || query.flags & (V4L2_CTRL_FLAG_DISABLED | V4L2_CTRL_FLAG_READ_ONLY))
        return false;
    v4l2_querymenu item{.id = id, .index = uint32_t(value)};
    return query.type != V4L2_CTRL_TYPE_MENU || driver(VIDIOC_QUERYMENU, &item);
}

bool isOffered(const DriverCall& driver, const Setting& setting) {
    return accepts(driver, setting.id, setting.value) && (!setting.button || accepts(driver, setting.button, 0));
}

} // namespace

QList<int> readSupportedModes(const DriverCall& driver, CameraControl control) {
    QList<int> modes;
    for (auto& setting : settings)
        if (setting.control == control && !modes.contains(setting.mode) && isOffered(driver, setting))
            modes += setting.mode;
    return modes;
}

int readMode(const DriverCall& driver, CameraControl control) {
    for (auto& setting : settings) {
        v4l2_control current{.id = setting.id};
        if (setting.control == control && driver(VIDIOC_G_CTRL, &current) && current.value == setting.value)
            return setting.mode;
    }
    return 0;
}

Result<void> writeMode(const DriverCall& driver, CameraControl control, int mode) {
    errno = EINVAL;
    for (auto& setting : settings) {
        if (setting.control != control || setting.mode != mode || !isOffered(driver, setting)) continue;
        v4l2_control value{setting.id, setting.value}, press{setting.button, 1};
        if (driver(VIDIOC_S_CTRL, &value) && (!setting.button || driver(VIDIOC_S_CTRL, &press))) return {};
        break;
    }
    return cameraError();
}

} // namespace vela
