#pragma once

#include "AuthoredJson.h"
#include "platform/composition/PortValue.h"

namespace vela {

// A published input as the author declares it: by its default value alone ("title": "Name", "color": "#ff0000"), by
// null for those whose type the protocol fixes ("hyIn_OnAir": null), or in full:
//
//     "size": {"type": "number", "value": 48, "minimum": 0, "maximum": 200, "label": "Size", "unit": "px"}
struct InputDeclaration {
    QString type; // "number", …
    QVariant value;
    QVariantMap port;       // what a splitter is told of it
    QVariantMap attributes; // of the composition, such as "hy_InputLabel_size"

    static InputDeclaration read(const QString& key, const AuthoredJson& json);
};

} // namespace vela
