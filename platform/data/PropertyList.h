#pragma once

#include "platform/object/Result.h"

#include <QVariant>

// Property lists: trees of bool, integer (qlonglong, or qulonglong beyond its range), double, QString, QByteArray,
// QDateTime, QVariantList and QVariantMap. The kinds stay apart through writing and reading.

namespace vela {

enum class PropertyListFormat { Binary, Xml };

struct PropertyList {
    QVariant root;
    PropertyListFormat format;
};

// A reference inside a keyed archive.
struct PropertyListUid {
    quint64 value = 0;
    friend bool operator==(PropertyListUid, PropertyListUid) = default;
};

// Reads either format. Damaged, truncated, self-referring or too deep data gives an error, in time and memory that grow
// with the size of the data alone.
Result<PropertyList> readPropertyList(const QByteArray& data);
// An error when the tree holds something that property lists can't. JSON's null exists in the binary format alone.
Result<QByteArray> writePropertyList(const QVariant& root, PropertyListFormat format = PropertyListFormat::Binary);

bool isPropertyList(const QVariant& root);

Result<PropertyList> readPropertyListFile(const QString& path);
// The file is there whole or as it was before.
Result<void> writePropertyListFile(const QString& path, const QVariant& root,
                                   PropertyListFormat format = PropertyListFormat::Binary);

// The dictionary at the root; an error when it is of another kind.
Result<QVariantMap> readDictionaryFile(const QString& path);

} // namespace vela

Q_DECLARE_METATYPE(vela::PropertyListUid)
