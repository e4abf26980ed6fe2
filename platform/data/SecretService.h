#pragma once

#include "platform/object/Result.h"

#include <QList>
#include <tuple>

namespace vela {

// Secrets in the desktop's secret service, reached over D-Bus. Without one every call fails with SecretsNotAvailable,
// and with SecretsLocked where the service would have to ask the user: only `unlock` lets it. A service that does not
// answer for a few seconds fails with ETIMEDOUT, and from then on at once, until it answers.
class SecretService {
public:
    struct Name {
        QString service, account;
        friend bool operator<(const Name& one, const Name& other) {
            return std::tie(one.service, one.account) < std::tie(other.service, other.account);
        }
    };

    Result<void> set(const Name& name, const QByteArray& secret);
    // SecretNotFound when there is none, as `remove` has it. Some services hide what is locked: ask `isLocked`, too.
    // Unlocks it if that takes no question; whoever asks again and again does not try, as services keep each try.
    Result<QByteArray> get(const Name& name, bool triesToUnlock = true) const;
    Result<void> remove(const Name& name);
    // Whether the place for new secrets is locked.
    bool isLocked() const;
    // Asks the user, and waits for the answer.
    Result<void> unlock(const QList<Name>& names);

    static Error lockedError();
};

} // namespace vela
