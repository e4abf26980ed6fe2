#pragma once

#include "platform/data/Secrets.h"

#include <atomic>
#include <deque>

namespace vela::testing {

// A place for secrets that can be locked.
struct Vault : Secrets {
    // The vault stays, as the queue of a provider may outlive a test.
    static Vault& locked() {
        static auto& all = *new std::deque<Vault>;
        return all.emplace_back();
    }

    std::atomic<bool> isLocked = true;
    std::optional<QByteArray> kept;

    SecretReading read(const QString& service, const QString& account) const override {
        return isLocked ? SecretReading(service, account, refusal) : found(service, account, kept);
    }
    Result<void> write(const SecretReading&, const std::optional<QByteArray>& secret) override {
        if (isLocked) return refusal;
        kept = secret;
        return {};
    }
    const Error refusal{SecretErrorDomain, SecretsLocked};
};

} // namespace vela::testing
