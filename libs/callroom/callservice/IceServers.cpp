#include "libs/callroom/callservice/IceServers.h"

#include <QMessageAuthenticationCode>
#include <QUrl>

namespace vela {

QStringList IceServers::addressesAt(const QDateTime& now) const {
    if (turnSecret.isEmpty()) return addresses;
    const QByteArray user = QByteArray::number(now.addDays(1).toSecsSinceEpoch());
    const QByteArray password = QMessageAuthenticationCode::hash(user, turnSecret, QCryptographicHash::Sha1).toBase64();
    const QString login = QString::fromLatin1(user + ':' + QUrl::toPercentEncoding(password) + '@');
    QStringList told = addresses;
    for (QString& address : told)
        if (address.startsWith("turn") && !address.contains(u'@')) address.replace("://", "://" + login);
    return told;
}

} // namespace vela
