#pragma once

#include "libs/social/NMUserAccount.h"

#include <QDateTime>

// The objects at Facebook that a social source works with. Dictionaries have the fields' names as keys and dates as
// seconds since 2001; reading one gives none unless all are there. They hold access tokens: empty those before storing.

namespace vela {

// By type of reaction, and their sum under `ReactionsTotalKey`.
using FacebookReactions = QMap<QString, qint64>;
inline const QString ReactionsTotalKey = QStringLiteral("_total");
// Sets the sum, which stops at the ends of the range.
FacebookReactions withTotal(FacebookReactions counts);

namespace NMFacebookSocialSourceAPIClient {

// A user or a page.
struct Account {
    QString id, name, accessToken;

    operator NMFacebookUserAccount() const { return {accessToken, name}; }
    QVariantMap dictionary() const;
    static std::optional<Account> fromDictionary(const QVariant& dictionary);
    friend bool operator==(const Account& one, const Account& other) { return one.id == other.id; }
};

struct LiveVideo {
    QString id, title, description;
    QDateTime startTime;
    Account account; // whose token reads it

    QVariantMap dictionary() const;
    static std::optional<LiveVideo> fromDictionary(const QVariant& dictionary);
    friend bool operator==(const LiveVideo&, const LiveVideo&) = default;
};

struct Page {
    QString id, name;
    Account account;

    QVariantMap dictionary() const;
    static std::optional<Page> fromDictionary(const QVariant& dictionary);
    friend bool operator==(const Page&, const Page&) = default;
};

struct PollAnswer {
    QString id, answer;
    bool isCorrect = false;
    qint64 order = 0, totalVotes = 0;

    QVariantMap dictionary() const;
    static std::optional<PollAnswer> fromDictionary(const QVariant& dictionary);
    friend bool operator==(const PollAnswer&, const PollAnswer&) = default;
};

struct Poll {
    QString videoIdentifier, id, question;
    bool isActive = false;
    QList<PollAnswer> answers;

    QVariantMap dictionary() const;
    static std::optional<Poll> fromDictionary(const QVariant& dictionary);
    friend bool operator==(const Poll&, const Poll&) = default;
};

} // namespace NMFacebookSocialSourceAPIClient

} // namespace vela
