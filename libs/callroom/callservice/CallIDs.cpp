#include "callservice/CallIDs.h"

#include <QDir>
#include <QMessageAuthenticationCode>
#include <QRandomGenerator>

namespace vela {

namespace {

constexpr int randomLength = 16, signatureLength = 8, secretLength = 32; // bytes
constexpr auto encoding = QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals;

QByteArray randomBytes(int count) {
    QByteArray bytes(count, 0);
    for (char& byte : bytes) byte = char(QRandomGenerator::system()->generate());
    return bytes;
}

} // namespace

Result<CallIDs> CallIDs::withSecretAt(const QString& path) {
    const auto failure = [&](const QString& why) {
        return Error::describing(QStringLiteral("com.nemba.velacast.calls"), 1, path + ": " + why);
    };
    QFile file(path);
    if (!file.exists()) {
        QDir().mkpath(QFileInfo(path).absolutePath());
        if (!file.open(QIODevice::WriteOnly | QIODevice::NewOnly, QFile::ReadOwner | QFile::WriteOwner) ||
            file.write(randomBytes(secretLength)) != secretLength || !file.flush())
            return failure(file.errorString());
        file.close();
    }
    if (!file.open(QIODevice::ReadOnly)) return failure(file.errorString());
    const QByteArray secret = file.readAll();
    if (secret.size() < secretLength) return failure("The secret is too short.");
    return CallIDs(secret);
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
    const QByteArray expected = signedID(QByteArray::fromBase64(given, encoding).left(randomLength));
    // Comparing digests tells nobody by its time how much was right.
    return QCryptographicHash::hash(given, QCryptographicHash::Sha256) ==
           QCryptographicHash::hash(expected, QCryptographicHash::Sha256);
}

} // namespace vela
