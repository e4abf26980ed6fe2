#pragma once

#include "app/base/shell/events/Troubles.h"
#include "platform/data/Secrets.h"

namespace vela {

// That a password is missing which lies among the user's secrets; nothing without an obstacle. While those are locked,
// one press has the user asked for them.
inline Trouble troubleWithPassword(const Error& obstacle) {
    if (!obstacle) return {};
    constexpr auto error = Trouble::Weight::Error;
    const QString reason = obstacle.localizedDescription();
    if (!obstacle.is(SecretErrorDomain, SecretsLocked))
        return {.text = "A password is missing", .weight = error, .advice = reason};
    return {.text = reason, .weight = error, .remedy = "Unlock", .mend = [] { Secrets::shared().askToUnlock(); }};
}

} // namespace vela
