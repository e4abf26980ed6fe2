#include "libs/accounts/web/Printable.h"

#include "platform/data/Json.h"
#include "platform/data/Values.h"

#include <QRegularExpression>

namespace vela {

namespace {

constexpr qsizetype longestLine = 4000;
const QString hidden = QStringLiteral("<hidden>");
const QString secretName =
    QStringLiteral(R"((?:token|secret|passw|verifier|authorization|quotaUser|stream_?name|key\b|code\b|\bzak\b))");

QRegularExpression pattern(const QString& text) {
    return QRegularExpression(text, QRegularExpression::CaseInsensitiveOption);
}

QString textWithoutSecrets(QString text) {
    // Addresses are found in JSON that is cut off, too, where slashes may be escaped.
    static const auto query = pattern(R"((:(?:\\?/){2}[^\s"?#]*)[?#][^\s"]*)");
    static const auto user = pattern(R"((:(?:\\?/){2})[^\s"/@]*@)");
    static const auto streamPath = pattern(R"((\b(?:rtmps?|srt):(?:\\?/){2}[^\s"/]*/)[^\s"]*)");
    static const auto formField = pattern("(" + secretName + R"(\w{0,40}=)[^\s&"]*)");
    static const auto jsonField = pattern("(" + secretName + R"(\w{0,40}\\?"\s*:\s*\\?")[^"]*)");
    static const auto header = pattern(R"((\b(?:Bearer|OAuth) )[\w.~+/=-]{12,})");
    text.truncate(longestLine);
    text.replace(query, "\\1?" + hidden).replace(user, "\\1");
    for (const auto* secret : {&streamPath, &formField, &jsonField, &header}) text.replace(*secret, "\\1" + hidden);
    return text;
}

QVariant withoutSecrets(const QVariant& value) {
    static const auto secretKey = pattern(secretName);
    if (auto map = mapValue(value)) {
        for (auto&& [key, entry] : map->asKeyValueRange()) {
            const bool isErrorCode = isNumber(entry) && key.endsWith("code", Qt::CaseInsensitive);
            entry = key.contains(secretKey) && !isErrorCode ? hidden : withoutSecrets(entry);
        }
        return *map;
    }
    if (auto list = listValue(value)) {
        for (QVariant& entry : *list) entry = withoutSecrets(entry);
        return *list;
    }
    const auto text = stringValue(value);
    return text ? textWithoutSecrets(*text) : value;
}

} // namespace

QString printable(const QVariant& json) {
    const QVariant safe = withoutSecrets(json);
    const auto text = stringValue(safe);
    return (text ? text->simplified() : QString::fromUtf8(writeJson(safe).valueOr("nil"))).left(longestLine);
}

QString printableBody(const QByteArray& body) {
    return printable(readJson(body).valueOr(QString::fromUtf8(body.left(4 * longestLine))));
}

} // namespace vela
