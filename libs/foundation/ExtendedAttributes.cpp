#include "libs/foundation/ExtendedAttributes.h"

#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"

#include <cstring>

namespace vela {

namespace {

// Dates lie in an archive of objects that refer to each other.
const QString timeKey = QStringLiteral("NS.time"), objectsKey = QStringLiteral("$objects");

QVariant reference(quint64 index) {
    return QVariant::fromValue(PropertyListUid{index});
}

Result<QByteArray> archived(const QDateTime& date) {
    const QVariantMap object{{timeKey, secondsSince2001(date)}, {"$class", reference(2)}};
    const QVariantMap type{{"$classname", "NSDate"}, {"$classes", QVariantList{"NSDate", "NSObject"}}};
    return writePropertyList(QVariantMap{{"$archiver", "NSKeyedArchiver"},
                                         {"$version", 100000},
                                         {"$top", QVariantMap{{"root", reference(1)}}},
                                         {objectsKey, QVariantList{"$null", object, type}}});
}

QDateTime dateFromArchive(const QByteArray& archive) {
    const auto list = readPropertyList(archive);
    if (!list) return {};
    const QVariantMap root = list->root.toMap();
    const auto index = root.value("$top").toMap().value("root").value<PropertyListUid>().value;
    const auto seconds = doubleValue(root.value(objectsKey).toList().value(qsizetype(index)).toMap().value(timeKey));
    return seconds ? dateSince2001(*seconds) : QDateTime();
}

} // namespace

bool ExtendedAttributes::boolValue(const QString& name) const {
    const QByteArray bytes = extendedAttribute(path_, name).valueOr({});
    return !bytes.isEmpty() && bytes[0] != 0;
}

qint64 ExtendedAttributes::integerValue(const QString& name) const {
    const QByteArray bytes = extendedAttribute(path_, name).valueOr({});
    qint64 value = 0;
    if (bytes.size() == sizeof value) memcpy(&value, bytes.constData(), sizeof value);
    return value;
}

QString ExtendedAttributes::stringValue(const QString& name) const {
    const auto bytes = extendedAttribute(path_, name);
    return bytes ? QString::fromUtf8(*bytes) : QString();
}

QDateTime ExtendedAttributes::dateValue(const QString& name) const {
    const auto archive = extendedAttribute(path_, name);
    return archive ? dateFromArchive(*archive) : QDateTime();
}

Result<void> ExtendedAttributes::setBoolValue(bool value, const QString& name) {
    return setExtendedAttribute(path_, name, QByteArray(1, char(value)));
}

Result<void> ExtendedAttributes::setIntegerValue(qint64 value, const QString& name) {
    return setExtendedAttribute(path_, name, QByteArray(reinterpret_cast<const char*>(&value), sizeof value));
}

Result<void> ExtendedAttributes::setStringValue(const QString& value, const QString& name) {
    return setExtendedAttribute(path_, name, value.toUtf8());
}

Result<void> ExtendedAttributes::setDateValue(const QDateTime& value, const QString& name) {
    const auto archive = archived(value);
    return archive ? setExtendedAttribute(path_, name, *archive) : Result<void>(archive.error());
}

Result<void> ExtendedAttributes::removeValue(const QString& name) {
    return removeExtendedAttribute(path_, name);
}

} // namespace vela
