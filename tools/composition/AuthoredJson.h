#pragma once

#include <QVariant>
#include <utility>
#include <vector>

namespace vela {

// JSON as people write it: remembers the order of members and the line of each value, and allows comments (// …) and a
// comma after the last entry.
struct AuthoredJson {
    enum Kind { Null, Boolean, Number, Text, List, Object };

    Kind kind = Null;
    QVariant scalar;
    std::vector<AuthoredJson> entries;                     // of a list
    std::vector<std::pair<QString, AuthoredJson>> members; // of an object, in the order of the file
    int line = 0;

    const AuthoredJson* member(const QString& key) const;
    QString text(const QString& key) const; // empty when there is none
    // The tree as plain values; null is invalid.
    QVariant value() const;

    // Throws a SourceError.
    static AuthoredJson parse(const QByteArray& data);
};

} // namespace vela
