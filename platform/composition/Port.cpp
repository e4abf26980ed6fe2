#include "platform/composition/Port.h"

namespace vela {

QString portTypeName(PortType type) {
    switch (type) {
    case PortType::Boolean:
        return PortTypeBoolean;
    case PortType::Index:
        return PortTypeIndex;
    case PortType::Number:
        return PortTypeNumber;
    case PortType::String:
        return PortTypeString;
    case PortType::Color:
        return PortTypeColor;
    case PortType::Image:
        return PortTypeImage;
    case PortType::Structure:
        return PortTypeStructure;
    case PortType::Any:
        break;
    }
    return QStringLiteral("QCPortTypeVirtual");
}

void Port::connect(Patch* patch, const Port* port) {
    sourcePatch_ = patch;
    source_ = port;
    if (port) seen_ = port->version_ - 1;
}

} // namespace vela
