#include "platform/net/HttpHeaders.h"

namespace vela {

void HttpHeaders::set(const QByteArray& name, const QByteArray& value) {
    remove(name);
    add(name, value);
}

void HttpHeaders::remove(const QByteArray& name) {
    fields_.removeIf([&](const Field& field) { return field.name.compare(name, Qt::CaseInsensitive) == 0; });
}

QByteArray HttpHeaders::value(const QByteArray& name) const {
    QByteArray result;
    for (auto& field : fields_) {
        if (field.name.compare(name, Qt::CaseInsensitive) != 0) continue;
        result = result.isNull() ? field.value : result + ", " + field.value;
    }
    return result;
}

} // namespace vela
