#include "libs/social/SocialReading.h"

#include <QLocale>
#include <QRegularExpression>
#include <cstdio>

namespace vela {

QVariant memberAt(const QVariant& json, MemberPath path) {
    QVariant value = json;
    for (const char* key : path) value = value.toMap().value(key);
    return value;
}

QString textAt(const QVariant& json, MemberPath path) {
    return textOf(memberAt(json, path));
}

bool hasTexts(const QVariant& json, std::initializer_list<const char*> keys) {
    return std::ranges::none_of(keys, [&](const char* key) { return textAt(json, {key}).isNull(); });
}

QUrl urlOf(const QVariant& text) {
    const QUrl url(textOf(text), QUrl::StrictMode);
    return url.isValid() ? url : QUrl();
}

std::optional<bool> booleanOf(const QVariant& value) {
    return value.typeId() == QMetaType::Bool ? std::optional(value.toBool()) : std::nullopt;
}

QDateTime isoDateOf(const QVariant& text) {
    const QString written = textOf(text);
    if (!written.contains('T')) return {};
    // With a zone of our own first: a time without one must not depend on this computer's.
    QDateTime date = QDateTime::fromString(written + 'Z', Qt::ISODateWithMs);
    if (!date.isValid()) date = QDateTime::fromString(written, Qt::ISODateWithMs);
    return date.toUTC();
}

QDateTime utcDateFromString(const QString& text, const QString& ending) {
    static const QRegularExpression form(QRegularExpression::anchoredPattern(R"(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)"));
    if (!text.endsWith(ending)) return {};
    const QString time = text.chopped(ending.size());
    return form.match(time).hasMatch() ? isoDateOf(time) : QDateTime();
}

QString stringFromUtcDate(const QDateTime& date, const QString& ending) {
    return date.toUTC().toString(u"yyyy-MM-dd'T'HH:mm:ss") + ending;
}

QString shownDate(const QDateTime& date) {
    static const QRegularExpression zone(R"(\s*\(?t+\)?\s*)");
    const QLocale locale;
    const QString time = locale.timeFormat(QLocale::LongFormat).remove(zone);
    return locale.toString(date.toLocalTime(), locale.dateFormat(QLocale::ShortFormat) + ", " + time);
}

QString percentEncoded(const QString& value) {
    return QString::fromLatin1(QUrl::toPercentEncoding(value));
}

void printSocialNotice(const QString& line) {
    std::puts(line.toUtf8().constData());
}

} // namespace vela
