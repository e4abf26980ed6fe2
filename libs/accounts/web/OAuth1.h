#pragma once

#include "platform/net/HttpClient.h"

// Signed requests of OAuth 1.0a: RFC 5849, with HMAC-SHA1.

namespace vela {

// The application's registration.
struct OAuth1Consumer {
    QString key, secret;
};

// A request token or an access token.
struct OAuth1Token {
    QString key, secret;
    QString verifier; // the PIN that makes an access token of a request token; not stored

    // From "oauth_token=…&oauth_token_secret=…"; none without a key.
    static std::optional<OAuth1Token> fromAnswer(const QByteArray& form);
    // As a property list, and back; none for any other value.
    QVariant stored() const;
    static std::optional<OAuth1Token> fromStored(const QVariant& value);
    friend bool operator==(const OAuth1Token&, const OAuth1Token&) = default;
};

// What makes a signature one of its kind: a random text, and the seconds since 1970.
struct OAuth1Moment {
    QByteArray nonce;
    qint64 timestamp = 0;
    static OAuth1Moment now();
};

// The request with its "Authorization". The signature covers method, address, query, and the body if that is a form,
// so none of them may change afterwards. Without a token it asks for a PIN in the place of a redirect.
HttpRequest signedRequest(HttpRequest request, const OAuth1Consumer& consumer, const std::optional<OAuth1Token>& token,
                          const OAuth1Moment& moment = OAuth1Moment::now());

} // namespace vela
