#include "libs/foundation/UrlQueries.h"

#include <QStringList>

namespace vela {

namespace {

QString escaped(const QString& text) {
    return QString::fromLatin1(QUrl::toPercentEncoding(text));
}

QString unescaped(const QString& text) {
    return QString::fromUtf8(QByteArray::fromPercentEncoding(text.toUtf8()));
}

QString argumentText(const QVariant& value) {
    return value.typeId() == QMetaType::QUrl ? value.toUrl().toString(QUrl::FullyEncoded) : value.toString();
}

} // namespace

QString stringFromQueryComponents(const QMap<QString, QString>& components) {
    QStringList pieces;
    for (auto entry = components.begin(); entry != components.end(); ++entry)
        pieces.append(escaped(entry.key()) + '=' + escaped(entry.value()));
    return pieces.join('&');
}

QMap<QString, QString> queryComponents(const QUrl& url) {
    QMap<QString, QString> components;
    for (const QString& piece : url.query(QUrl::FullyEncoded).split('&')) {
        const qsizetype equals = piece.indexOf('=');
        if (equals >= 0) components.insert(unescaped(piece.left(equals)), unescaped(piece.mid(equals + 1)));
    }
    return components;
}

QString URLWithScheme(const QString& scheme, const QString& command, const QVariantMap& arguments) {
    QMap<QString, QString> components;
    for (auto entry = arguments.begin(); entry != arguments.end(); ++entry)
        components.insert(entry.key(), argumentText(entry.value()));
    return QStringLiteral("%1://%2?%3").arg(scheme, command, stringFromQueryComponents(components));
}

QString commandOfURL(const QString& url) {
    const qsizetype start = url.indexOf(QLatin1String("://")), end = url.indexOf('?');
    return start > 0 && end > start ? url.mid(start + 3, end - start - 3) : QString();
}

} // namespace vela
