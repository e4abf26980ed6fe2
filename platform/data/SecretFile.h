#pragma once

#include "platform/data/Secrets.h"

#include <QVariantMap>

namespace vela {

// Secrets in one encrypted file of a folder, "secrets", with its key in "key". Every call reads the file anew, so
// several processes may share it.
class SecretFile : public Secrets {
public:
    explicit SecretFile(const QString& folder);

    Result<void> set(const QString& service, const QString& account, const QByteArray& secret) override;
    Result<QByteArray> get(const QString& service, const QString& account) const override;
    Result<void> remove(const QString& service, const QString& account) override;

private:
    Result<QByteArray> key() const;
    Result<QVariantMap> read() const;
    Result<void> write(const QVariantMap& secrets);

    const QString folder_, path_, keyPath_;
};

} // namespace vela
