#include "libs/virtualcamera/HYVirtualCameraBase.h"

namespace vela {

QJsonObject HYVirtualCameraBase::toJson() const {
    return {{"id", id},
            {"displayName", displayName},
            {"pixelWidth", pixelWidth},
            {"pixelHeight", pixelHeight},
            {"frameRate", frameRate}};
}

std::optional<HYVirtualCameraBase> HYVirtualCameraBase::fromJson(const QJsonValue& value) {
    if (!value["id"].isString() || !value["displayName"].isString()) return std::nullopt;
    for (const char* key : {"pixelWidth", "pixelHeight", "frameRate"})
        if (value[key].toInt(0) != value[key].toInt(1)) return std::nullopt; // no whole number of 32 bits
    return HYVirtualCameraBase{value["id"].toString(), value["displayName"].toString(), value["pixelWidth"].toInt(),
                               value["pixelHeight"].toInt(), value["frameRate"].toInt()};
}

} // namespace vela
