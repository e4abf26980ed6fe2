#include "platform/object/Value.h"

namespace vela {

bool isNumericVariant(const QVariant& value) {
    switch (value.typeId()) {
    case QMetaType::Bool:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
    case QMetaType::ULongLong:
    case QMetaType::Double:
    case QMetaType::Float:
    case QMetaType::Long:
    case QMetaType::ULong:
    case QMetaType::Short:
    case QMetaType::UShort:
        return true;
    default:
        return false;
    }
}

long double numberFromVariant(const QVariant& value) {
    switch (value.typeId()) {
    case QMetaType::Double:
    case QMetaType::Float:
        return value.toDouble();
    case QMetaType::ULongLong:
    case QMetaType::ULong:
        return value.toULongLong();
    default:
        return isNumericVariant(value) ? value.toLongLong() : 0;
    }
}

} // namespace vela
