#include "app/base/uikit/values/Addresses.h"

#include "platform/net/NetworkStatus.h"

#include <QRegularExpression>
#include <QUrl>
#include <arpa/inet.h>

namespace vela {

namespace {

bool isAddress(int family, const QString& text) {
    in6_addr address;
    const QByteArray bytes = text.toUtf8();
    return !bytes.contains('\0') && inet_pton(family, bytes.constData(), &address) == 1;
}

} // namespace

QString URLHost(const QString& text) {
    const QString host = QUrl(text).host();
    return host.isEmpty() ? QStringLiteral("unkown") : host;
}

bool isValidIPv4Address(const QString& text) {
    return isAddress(AF_INET, text);
}

bool isValidIPv6Address(const QString& text) {
    return isAddress(AF_INET6, text);
}

bool isValidIPAddress(const QString& text) {
    return isValidIPv4Address(text) || isValidIPv6Address(text);
}

QString salvageIPv4(const QString& text) {
    static const QRegularExpression others(QStringLiteral("[^0-9.]"));
    const QString digits = QString(text).remove(others);
    if (digits.isEmpty()) return QStringLiteral("1.1.1.1");
    if (isValidIPv4Address(digits)) return digits;
    QStringList parts = digits.split('.');
    for (QString& part : parts)
        if (part.toDouble() > 255) part = QStringLiteral("255");
    while (parts.size() < 4) parts.append(QStringLiteral("1"));
    return parts.join('.');
}

QString localIPv4Address() {
    return addressForOthers();
}

} // namespace vela
