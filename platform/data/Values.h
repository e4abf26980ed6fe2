#pragma once

#include <QDateTime>
#include <QRectF>
#include <QVariant>
#include <optional>

// Typed reads of stored dictionaries. A value of another kind counts as absent: a number stored as text is no number,
// while booleans are numbers and numbers are booleans.

namespace vela {

bool isNumber(const QVariant& value);

std::optional<bool> boolValue(const QVariant& value);
std::optional<qint64> integerValue(const QVariant& value); // a fraction is cut off, what does not fit is absent
std::optional<double> doubleValue(const QVariant& value);
std::optional<QString> stringValue(const QVariant& value);
std::optional<QByteArray> dataValue(const QVariant& value);
std::optional<QDateTime> dateValue(const QVariant& value);
std::optional<QVariantList> listValue(const QVariant& value);
std::optional<QVariantMap> mapValue(const QVariant& value);
std::optional<QStringList> stringListValue(const QVariant& value); // every entry must be a text

// The number at the start of a text, after blanks: 0 without one, the nearest when it is too large. Neither hexadecimal
// nor "inf" or "nan", and the decimal sign is always a dot.
qint64 leadingInteger(const QString& text);
double leadingDecimal(const QString& text);

// Stored and shared times count seconds from the beginning of 2001, UTC. What is no number gives an invalid date, and
// what lies beyond the range of dates the furthest one.
double secondsSince2001(const QDateTime& date);
QDateTime dateSince2001(double seconds);

// The text forms "{w, h}", "{x, y}" and "{{x, y}, {w, h}}".
QString stringFromSize(const QSizeF& size);
QString stringFromPoint(const QPointF& point);
QString stringFromRect(const QRectF& rect);
std::optional<QSizeF> sizeFromString(const QString& text);
std::optional<QRectF> rectFromString(const QString& text);
// The other form of rectangles: {"X", "Y", "Width", "Height"}.
QVariantMap dictionaryFromRect(const QRectF& rect);
std::optional<QRectF> rectFromDictionary(const QVariantMap& dictionary);

} // namespace vela
