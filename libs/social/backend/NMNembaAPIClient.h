#pragma once

#include "libs/social/NMUserAccount.h"
#include "libs/social/errors/SocialErrors.h"

#include <functional>

// Requests to the maker's backend. From any thread.

namespace vela {

namespace NMNembaAPIClient {

// Whether the call room exists and the user may use it. `url` has no slash at its end; `infoDictionary` is the
// application's. The error is a `NetworkError`. Completes once: at once when nothing can be sent, else on the
// `answerQueue`. Only tests call this.
void checkChannelID(const QString& url, const QString& channel, const QVariantMap& infoDictionary,
                    const NMUserAccount& account, std::function<void(bool isUsable, const Error& error)> completion);

} // namespace NMNembaAPIClient

} // namespace vela
