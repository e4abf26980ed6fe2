#pragma once

#include "platform/data/PropertyList.h"

#include <QDateTime>
#include <QVariantMap>
#include <limits>

// What the two formats of property lists share. Only for PropertyList.cpp and its neighbours.

namespace vela::propertylist {

// Lists are read and written to this depth, far beyond what any show has, so that no stack overflows.
constexpr int maximumDepth = 512;
// Beyond this size a list is neither read nor written.
constexpr qint64 maximumSize = qint64(1) << 31;

// Ends the reading or writing of a list. Never leaves the functions of PropertyList.h.
struct Fault {
    const char* reason;
};

QVariant readBinary(QByteArrayView data);
QVariant readXml(QByteArrayView data);
QByteArray writeBinary(const QVariant& root);
QByteArray writeXml(const QVariant& root);

// Integers are qlonglong, or qulonglong beyond its range.
inline QVariant integerVariant(quint64 number) {
    return number <= quint64(std::numeric_limits<qint64>::max()) ? QVariant(qlonglong(number))
                                                                 : QVariant(qulonglong(number));
}

// The kinds of value that lists hold, whatever types of C++ stand for them.
enum class Kind { None, Null, Bool, Integer, Unsigned, Real, Text, Data, Date, List, TextList, Map, Uid };
Kind kindOf(const QVariant& value);

template <typename T> const T& contentOf(const QVariant& value) {
    return *static_cast<const T*>(value.constData());
}

} // namespace vela::propertylist
