#pragma once

#include "platform/data/Secrets.h"

namespace vela {

// Secrets in the desktop's secret service, reached over D-Bus. Without one every call fails with SecretsNotAvailable.
class SecretService : public Secrets {
public:
    Result<void> set(const QString& service, const QString& account, const QByteArray& secret) override;
    Result<QByteArray> get(const QString& service, const QString& account) const override;
    Result<void> remove(const QString& service, const QString& account) override;
};

} // namespace vela
