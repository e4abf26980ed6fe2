#include "platform/data/SecretFile.h"

#include "platform/data/FileDescriptor.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/threads/Log.h"

#include <QDir>
#include <QFileInfo>
#include <cerrno>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <optional>

namespace vela {

namespace {

// The file: its kind, a number used once, a seal over everything, and the encrypted property list.
const QByteArray kind("vela secrets 1\n");
constexpr int nonceSize = 12, sealSize = 16, keySize = 32;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

const unsigned char* bytes(const QByteArray& data) {
    return reinterpret_cast<const unsigned char*>(data.constData());
}
unsigned char* bytes(QByteArray& data) {
    return reinterpret_cast<unsigned char*>(data.data());
}

QByteArray randomBytes(int count) {
    QByteArray result(count, Qt::Uninitialized);
    return RAND_bytes(bytes(result), count) == 1 ? result : QByteArray();
}

// Empty on failure.
QByteArray encrypted(const QByteArray& text, const QByteArray& key) {
    const QByteArray nonce = randomBytes(nonceSize);
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    QByteArray output(text.size(), Qt::Uninitialized), seal(sealSize, Qt::Uninitialized);
    int length = 0;
    const bool isDone = !nonce.isEmpty() && cipher &&
                        EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(nonce)) == 1 &&
                        EVP_EncryptUpdate(cipher.get(), nullptr, &length, bytes(kind), int(kind.size())) == 1 &&
                        EVP_EncryptUpdate(cipher.get(), bytes(output), &length, bytes(text), int(text.size())) == 1 &&
                        EVP_EncryptFinal_ex(cipher.get(), bytes(output) + length, &length) == 1 &&
                        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, sealSize, bytes(seal)) == 1;
    return isDone ? kind + nonce + seal + output : QByteArray();
}

std::optional<QByteArray> decrypted(const QByteArray& file, const QByteArray& key) {
    const qsizetype start = kind.size() + nonceSize + sealSize;
    if (!file.startsWith(kind) || file.size() < start) return std::nullopt;
    const QByteArray nonce = file.mid(kind.size(), nonceSize), input = file.mid(start);
    QByteArray seal = file.mid(kind.size() + nonceSize, sealSize), output(input.size(), Qt::Uninitialized);
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int length = 0;
    const bool isDone = cipher &&
                        EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(nonce)) == 1 &&
                        EVP_DecryptUpdate(cipher.get(), nullptr, &length, bytes(kind), int(kind.size())) == 1 &&
                        EVP_DecryptUpdate(cipher.get(), bytes(output), &length, bytes(input), int(input.size())) == 1 &&
                        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, sealSize, bytes(seal)) == 1 &&
                        EVP_DecryptFinal_ex(cipher.get(), bytes(output) + length, &length) == 1;
    return isDone ? std::optional(output) : std::nullopt;
}

Error damaged() {
    return Error::describing(SecretErrorDomain, SecretsDamaged,
                             QStringLiteral("The file of the stored passwords is damaged, or its key is gone."));
}

Error notFound() {
    return Error::describing(SecretErrorDomain, SecretNotFound, QStringLiteral("No password is stored for this."));
}

} // namespace

SecretFile::SecretFile(const QString& folder)
    : folder_(folder), path_(folder + QStringLiteral("/secrets")), keyPath_(folder + QStringLiteral("/key")) {}

Result<QByteArray> SecretFile::key() const {
    auto key = readFile(keyPath_, keySize);
    if (key && key->size() == keySize) return key;
    return key || key.error().is(PosixErrorDomain, EFBIG) ? damaged() : key.error();
}

Result<QVariantMap> SecretFile::read() const {
    auto file = readFile(path_);
    if (file.error().is(PosixErrorDomain, ENOENT)) return QVariantMap();
    if (!file) return file.error();
    auto secret = key();
    if (!secret) return secret.error().is(PosixErrorDomain, ENOENT) ? damaged() : secret.error();
    const auto text = decrypted(*file, *secret);
    // The text of an error could quote what was decrypted, so it is not passed on.
    auto list = text ? readPropertyList(*text) : damaged();
    return list ? Result<QVariantMap>(list->root.toMap()) : damaged();
}

Result<void> SecretFile::write(const QVariantMap& secrets) {
    auto secret = key();
    if (!secret) {
        if (!secret.error().is(PosixErrorDomain, ENOENT)) return secret.error();
        secret = randomBytes(keySize);
        if (secret->isEmpty()) return posixError(EIO, keyPath_);
        if (auto written = writeFileAtomically(keyPath_, *secret, 0600); !written) return written;
    }
    auto text = writePropertyList(secrets);
    if (!text) return text.error();
    const QByteArray file = encrypted(*text, *secret);
    return file.isEmpty() ? posixError(EIO, path_) : writeFileAtomically(path_, file, 0600);
}

Result<void> SecretFile::set(const QString& service, const QString& account, const QByteArray& secret) {
    QDir().mkpath(QFileInfo(folder_).path());
    if (!makePrivateFolder(folder_)) return posixError(EACCES, folder_);
    const FolderLock lock(folder_);
    auto secrets = read();
    if (secrets.error().is(SecretErrorDomain, SecretsDamaged)) {
        // Nothing in there can be had any more; it is kept for whoever finds the key.
        velaLog(LogAccounts, 1, secrets.error().localizedDescription());
        for (const QString& path : {path_, keyPath_})
            if (QFileInfo::exists(path))
                if (auto moved = replaceItem(path + QStringLiteral(".damaged"), path); !moved) return moved;
        secrets = QVariantMap();
    }
    if (!secrets) return secrets.error();
    QVariantMap accounts = secrets->value(service).toMap();
    accounts.insert(account, secret);
    secrets->insert(service, accounts);
    return write(*secrets);
}

Result<QByteArray> SecretFile::get(const QString& service, const QString& account) const {
    auto secrets = read();
    if (!secrets) return secrets.error();
    const QVariant secret = secrets->value(service).toMap().value(account);
    return secret.isValid() ? Result<QByteArray>(secret.toByteArray()) : notFound();
}

Result<void> SecretFile::remove(const QString& service, const QString& account) {
    const FolderLock lock(folder_);
    auto secrets = read();
    if (!secrets) return secrets.error();
    QVariantMap accounts = secrets->value(service).toMap();
    if (!accounts.remove(account)) return notFound();
    if (accounts.isEmpty())
        secrets->remove(service);
    else
        secrets->insert(service, accounts);
    return write(*secrets);
}

} // namespace vela
