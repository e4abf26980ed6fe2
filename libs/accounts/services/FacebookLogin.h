#pragma once

#include "platform/net/HttpClient.h"

namespace vela {

// A user's token at Facebook or, on the way to one, the code of a redirect. Absent texts are null.
struct FacebookToken {
    QString text;
    qint64 secondsToExpiry = 0;
    QString code, redirectURL;
    QString permissions; // joined by commas

    // As a property list, and back; none for any other value.
    QVariant stored() const;
    static std::optional<FacebookToken> fromStored(const QVariant& value);
    friend bool operator==(const FacebookToken&, const FacebookToken&) = default;
};

// Sends Graph requests for one user. A value; from any thread.
struct FacebookLogin {
    using Parameters = QMap<QString, QString>;
    // Called once, on the `answerQueue`. The dictionary is the decoded answer, also one with an error status; a list,
    // which a batch gives, stands under "batch". An error means that there was no such answer.
    using Completion = std::function<void(const Result<QVariantMap>& answer)>;

    QString appID;
    std::optional<FacebookToken> token;

    QString accessToken() const { return token ? token->text : QString(); }

    // `path` is relative to the root of the API's version, and may have a query. The parameters join that or, for a
    // POST, are the form. The token is `otherToken` or the login's own, and is sent as "access_token".
    void request(const QString& path, const Parameters& parameters, Completion completion,
                 const QByteArray& method = "GET", const QString& otherToken = {}) const;
    void request(const QString& path, Completion completion) const { request(path, {}, std::move(completion)); }
};

} // namespace vela
