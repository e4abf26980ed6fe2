#pragma once

#include "libs/accounts/web/Answers.h"

#include <QDateTime>
#include <QUrl>

// How the clients read what the platforms send. What is absent or of another kind gives a null text, an empty address,
// an invalid date, or none.

namespace vela {

using MemberPath = std::initializer_list<const char*>;

// Each step leads through an object.
QVariant memberAt(const QVariant& json, MemberPath path);
QString textAt(const QVariant& json, MemberPath path);
// Whether all of these members of the object are texts.
bool hasTexts(const QVariant& json, std::initializer_list<const char*> keys);

// Parsed strictly.
QUrl urlOf(const QVariant& text);
// Only true and false: no numbers.
std::optional<bool> booleanOf(const QVariant& value);
// Any ISO 8601 date with a time; without a zone it is in UTC.
QDateTime isoDateOf(const QVariant& text);
// Exactly "yyyy-MM-ddTHH:mm:ss" and the ending, in UTC; and back.
QDateTime utcDateFromString(const QString& text, const QString& ending);
QString stringFromUtcDate(const QDateTime& date, const QString& ending);
// For the user, in his zone: a short date, and the time with its seconds.
QString shownDate(const QDateTime& date);

// For an id or token that becomes a query value or a part of a path.
QString percentEncoded(const QString& value);

// The library's notices go to standard output. What a server sent must have been through `printable`.
void printSocialNotice(const QString& line);

} // namespace vela
