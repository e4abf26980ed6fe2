#include "libs/callroom/callservice/CallIDs.h"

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
    QFile file(path);
    const auto failure = [&] { return Error::describing(errorDomain, 1, path + ": " + file.errorString()); };
    if (!file.exists()) {
        QDir().mkpath(QFileInfo(path).absolutePath());
        const QByteArray made = randomBytes(secretLength).toBase64(encoding);
        if (!file.open(QIODevice::WriteOnly | QIODevice::NewOnly, QFile::ReadOwner | QFile::WriteOwner))
            return failure();
        if (file.write(made) != made.size() || !file.flush()) {
            const Error full = failure();
            file.remove(); // else what there is of it would be taken for the secret, and refused for good
            return full;
        }
        file.close();
    }
    if (!file.open(QIODevice::ReadOnly)) return failure();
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

QString CallIDs::create() const {
    return QString::fromLatin1(signedID(randomBytes(randomLength)));
}

bool CallIDs::knows(const QString& id) const {
    const QByteArray given = id.toUtf8();
    return isSameSecret(given, signedID(QByteArray::fromBase64(given, encoding).left(randomLength)));
}

} // namespace vela
