#include "libs/callroom/callservice/CallIDs.h"

#include "platform/data/Files.h"

#include <QDir>
#include <QMessageAuthenticationCode>
#include <QRandomGenerator>

namespace vela {

namespace {

constexpr int randomLength = 16, signatureLength = 8, secretLength = 32; // bytes
const QString errorDomain = QStringLiteral("com.nemba.velacast.calls");
constexpr auto encoding = QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals;

QByteArray randomBytes(int count) {
    QByteArray bytes(count, 0);
    for (char& byte : bytes) byte = char(QRandomGenerator::system()->generate());
    return bytes;
}

} // namespace

Result<QByteArray> secretAt(const QString& path) {
    if (!QFile::exists(path)) {
        QDir().mkpath(QFileInfo(path).absolutePath());
        const QByteArray made = randomBytes(secretLength).toBase64(encoding);
        if (const auto written = writeFileAtomically(path, made, 0600); !written) return written.error();
    }
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return Error::describing(errorDomain, 1, path + ": " + file.errorString());
    return file.readAll();
}

bool isSameSecret(const QByteArray& given, const QByteArray& expected) {
    return QCryptographicHash::hash(given, QCryptographicHash::Sha256) ==
           QCryptographicHash::hash(expected, QCryptographicHash::Sha256);
}

Result<CallIDs> CallIDs::withSecretAt(const QString& path) {
    const auto secret = secretAt(path);
    if (!secret) return secret.error();
    if (secret->size() < secretLength) return Error::describing(errorDomain, 1, path + ": The secret is too short.");
    return CallIDs(*secret);
}

QByteArray CallIDs::signedID(const QByteArray& random) const {
    const QByteArray signature = QMessageAuthenticationCode::hash(random, secret_, QCryptographicHash::Sha256);
    return (random + signature.left(signatureLength)).toBase64(encoding);
}

// An id ends its link, of which mail programs leave out a last "-" or "_".
QString CallIDs::create() const {
    for (;;)
        if (const QString id = QString::fromLatin1(signedID(randomBytes(randomLength))); id.back().isLetterOrNumber())
            return id;
}

bool CallIDs::knows(const QString& id) const {
    const QByteArray given = id.toUtf8();
    return isSameSecret(given, signedID(QByteArray::fromBase64(given, encoding).left(randomLength)));
}

} // namespace vela
