#pragma once

#include "platform/object/Property.h"

#include <QImage>

namespace vela {

// Names the service that a comment came from. A service gives the same one to all its comments.
class HYSocialSourceServiceInfo : public Object {
public:
    HYSocialSourceServiceInfo(const QString& serviceName, const QImage& serviceIcon)
        : name(this, "name", serviceName), icon(this, "icon", serviceIcon) {}

    Property<QString> name;
    Property<QImage> icon; // may be null
};

} // namespace vela
