#include "platform/data/PropertyListFormats.h"

#include "platform/data/Files.h"
#include "platform/object/Try.h"

#include <algorithm>

namespace vela {

namespace propertylist {

Kind kindOf(const QVariant& value) {
    switch (value.typeId()) {
    case QMetaType::Nullptr:
        return Kind::Null;
    case QMetaType::Bool:
        return Kind::Bool;
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::Long:
    case QMetaType::LongLong:
    case QMetaType::Short:
    case QMetaType::UShort:
        return Kind::Integer;
    case QMetaType::ULong:
    case QMetaType::ULongLong:
        return Kind::Unsigned;
    case QMetaType::Double:
    case QMetaType::Float:
        return Kind::Real;
    case QMetaType::QString:
        return Kind::Text;
    case QMetaType::QByteArray:
        return Kind::Data;
    case QMetaType::QDateTime:
        return contentOf<QDateTime>(value).isValid() ? Kind::Date : Kind::None;
    case QMetaType::QVariantList:
        return Kind::List;
    case QMetaType::QStringList:
        return Kind::TextList;
    case QMetaType::QVariantMap:
        return Kind::Map;
    default:
        return value.metaType() == QMetaType::fromType<PropertyListUid>() ? Kind::Uid : Kind::None;
    }
}

} // namespace propertylist

namespace {

constexpr int CorruptList = 3840, UnwritableList = 3851;

Error withPath(const Error& error, const QString& path) {
    QVariantMap info = error.userInfo();
    info.insert(ErrorFilePathKey, path);
    info.insert(ErrorDescriptionKey, QStringLiteral("%1: %2").arg(path, error.localizedDescription()));
    return {error.domain(), error.code(), info};
}

} // namespace

Result<PropertyList> readPropertyList(const QByteArray& data) {
    using namespace propertylist;
    try {
        if (data.size() > maximumSize) throw Fault{"The property list is too large."};
        if (data.startsWith("bplist0")) return PropertyList{readBinary(data), PropertyListFormat::Binary};
        return PropertyList{readXml(data), PropertyListFormat::Xml};
    } catch (const Fault& fault) {
        return Error::describing(CocoaErrorDomain, CorruptList, QString::fromLatin1(fault.reason));
    }
}

Result<QByteArray> writePropertyList(const QVariant& root, PropertyListFormat format) {
    try {
        return format == PropertyListFormat::Binary ? propertylist::writeBinary(root) : propertylist::writeXml(root);
    } catch (const propertylist::Fault& fault) {
        return Error::describing(CocoaErrorDomain, UnwritableList, QString::fromLatin1(fault.reason));
    }
}

namespace {

bool isPropertyList(const QVariant& root, int depth) {
    using namespace propertylist;
    auto isSound = [&](const QVariant& entry) { return isPropertyList(entry, depth + 1); };
    if (depth > maximumDepth) return false;
    switch (kindOf(root)) {
    case Kind::None:
        return false;
    case Kind::List:
        return std::ranges::all_of(contentOf<QVariantList>(root), isSound);
    case Kind::Map:
        return std::ranges::all_of(contentOf<QVariantMap>(root), isSound);
    default:
        return true;
    }
}

} // namespace

bool isPropertyList(const QVariant& root) {
    return isPropertyList(root, 0);
}

Result<PropertyList> readPropertyListFile(const QString& path) {
    TRY(auto data, readFile(path, propertylist::maximumSize));
    auto list = readPropertyList(data);
    return list ? std::move(list) : Result<PropertyList>(withPath(list.error(), path));
}

Result<void> writePropertyListFile(const QString& path, const QVariant& root, PropertyListFormat format) {
    auto data = writePropertyList(root, format);
    return data ? writeFileAtomically(path, *data) : withPath(data.error(), path);
}

Result<QVariantMap> readDictionaryFile(const QString& path) {
    TRY(auto list, readPropertyListFile(path));
    if (list.root.typeId() != QMetaType::QVariantMap)
        return withPath(
            Error::describing(CocoaErrorDomain, CorruptList, QStringLiteral("The property list is no dictionary.")),
            path);
    return list.root.toMap();
}

} // namespace vela
