#pragma once

#include "platform/object/Result.h"

namespace vela {

// Secrets in one encrypted file of a folder, "secrets", with its key in "key". Every call reads the file anew, so
// several processes may share it.
class SecretFile {
public:
    explicit SecretFile(const QString& folder);

    // A damaged file is set aside.
    Result<void> set(const QString& service, const QString& account, const QByteArray& secret);
    // SecretNotFound when there is none, as `remove` has it.
    Result<QByteArray> get(const QString& service, const QString& account) const;
    Result<void> remove(const QString& service, const QString& account);

private:
    Result<QByteArray> key() const;
    Result<QVariantMap> read() const;
    Result<void> write(const QVariantMap& secrets);

    const QString folder_, path_, keyPath_;
};

} // namespace vela
