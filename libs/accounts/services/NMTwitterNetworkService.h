#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

struct OAuth1Token;

// The client of Twitter accounts, which sign in with a PIN. Their tokens are never checked or renewed. A sign-in ends
// with NMAccountLoginDidFinishNotification on the main thread; a step that is refused, as for a wrong PIN, in silence.
class NMTwitterNetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    // Fetches a request token and opens the page that shows the PIN in the browser.
    void requestAccessPin();
    void requestAccessTokenWith(const QString& pin);

private:
    void fetch(const QByteArray& method, const QString& path, const std::optional<OAuth1Token>& token,
               std::function<void(const HttpAnswer& answer)> handler);
    void verifyUsername();
    void reportFailedSignIn(const QByteArray& answer);
};

} // namespace vela
