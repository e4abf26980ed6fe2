#include "platform/data/SecretFile.h"

#include "platform/data/Encryption.h"
#include "platform/data/FileDescriptor.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Secrets.h"
#include "platform/object/Try.h"
#include "platform/threads/Log.h"

#include <QDir>
#include <QFileInfo>
#include <cerrno>

namespace vela {

namespace {

// The file is an encrypted property list.
const QByteArray kind("vela secrets 1\n");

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
    auto key = readFile(keyPath_, encryptionKeySize);
    if (key && key->size() == encryptionKeySize) return key;
    return key || key.error().is(PosixErrorDomain, EFBIG) ? damaged() : key.error();
}

Result<QVariantMap> SecretFile::read() const {
    auto file = readFile(path_);
    if (file.error().is(PosixErrorDomain, ENOENT)) return QVariantMap();
    if (!file) return file.error();
    auto secret = key();
    if (!secret) return secret.error().is(PosixErrorDomain, ENOENT) ? damaged() : secret.error();
    const auto text = decrypted(*file, *secret, kind);
    // The text of an error could quote what was decrypted, so it is not passed on.
    auto list = text ? readPropertyList(*text) : damaged();
    return list ? Result<QVariantMap>(list->root.toMap()) : damaged();
}

Result<void> SecretFile::write(const QVariantMap& secrets) {
    auto secret = key();
    if (!secret) {
        if (!secret.error().is(PosixErrorDomain, ENOENT)) return secret.error();
        secret = randomBytes(encryptionKeySize);
        if (secret->isEmpty()) return posixError(EIO, keyPath_);
        TRY(writeFileAtomically(keyPath_, *secret, 0600));
    }
    TRY(auto text, writePropertyList(secrets));
    const QByteArray file = encrypted(text, *secret, kind);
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
            if (QFileInfo::exists(path)) TRY(replaceItem(path + QStringLiteral(".damaged"), path));
        secrets = QVariantMap();
    }
    if (!secrets) return secrets.error();
    QVariantMap accounts = secrets->value(service).toMap();
    accounts.insert(account, secret);
    secrets->insert(service, accounts);
    return write(*secrets);
}

Result<QByteArray> SecretFile::get(const QString& service, const QString& account) const {
    TRY(auto secrets, read());
    const QVariant secret = secrets.value(service).toMap().value(account);
    return secret.isValid() ? Result<QByteArray>(secret.toByteArray()) : notFound();
}

Result<void> SecretFile::remove(const QString& service, const QString& account) {
    const FolderLock lock(folder_);
    TRY(auto secrets, read());
    QVariantMap accounts = secrets.value(service).toMap();
    if (!accounts.remove(account)) return notFound();
    if (accounts.isEmpty())
        secrets.remove(service);
    else
        secrets.insert(service, accounts);
    return write(secrets);
}

} // namespace vela
