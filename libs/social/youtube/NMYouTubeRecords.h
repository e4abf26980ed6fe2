#pragma once

#include <QDateTime>
#include <QUrl>
#include <QVariantMap>
#include <optional>
#include <variant>

// What the YouTube feeds deliver. `parse` takes one of an answer's "items" and gives none only for an item of another
// "kind". Absent texts are null, absent addresses empty, and absent dates the moment of parsing. Dictionaries have the
// fields' names as keys, dates as seconds since 2001, addresses as texts, and leave out what is absent.

namespace vela {

enum class NMYouTubeLiveChatMessageType {
    textMessage,
    unknown,
    chatEnded,
    messageDeleted,
    newSponsor,
    sponsorOnlyModeEnded,
    sponsorOnlyModeStarted,
    superChat,
    tombstone,
    userBanned
};

struct NMYouTubeLiveChatAuthor {
    QString channelID;
    QUrl channelURL;
    QString displayName;
    QUrl profileImageURL;
    bool isVerified = false, isChatOwner = false, isChatSponsor = false, isChatModerator = false;

    // From "authorDetails".
    static NMYouTubeLiveChatAuthor parse(const QVariantMap& json);
};

struct NMYouTubeLiveChatMessage {
    NMYouTubeLiveChatMessageType type = NMYouTubeLiveChatMessageType::unknown;
    QString id, messageText;                   // the text only of a text message
    QString deletedMessageID, bannedChannelID; // only of an event that tells of one
    QDateTime publishedAt = QDateTime::currentDateTimeUtc();
    NMYouTubeLiveChatAuthor author;

    static std::optional<NMYouTubeLiveChatMessage> parse(const QVariantMap& json);
};

struct NMYouTubeChannelStatistics {
    QString title, description;
    QUrl customUrl;
    QDateTime publishedAt = QDateTime::currentDateTimeUtc();
    qint64 viewCount = 0, commentCount = 0, subscriberCount = 0, hiddenSubscriberCount = 0, videoCount = 0;

    static std::optional<NMYouTubeChannelStatistics> parse(const QVariantMap& json);
    QVariantMap dictionary() const;
    static std::optional<NMYouTubeChannelStatistics> fromDictionary(const QVariant& dictionary);
};

struct NMYouTubeLiveBroadcastStatistics {
    qint64 viewCount = 0, commentCount = 0, likeCount = 0, dislikeCount = 0, favoriteCount = 0;
    QDateTime actualStartTime = QDateTime::currentDateTimeUtc();
    QDateTime actualEndTime = actualStartTime, scheduledStartTime = actualStartTime, scheduledEndTime = actualStartTime;
    qint64 concurrentViewers = 0;
    QString activeLiveChatId;

    static std::optional<NMYouTubeLiveBroadcastStatistics> parse(const QVariantMap& json);
    QVariantMap dictionary() const;
    static std::optional<NMYouTubeLiveBroadcastStatistics> fromDictionary(const QVariant& dictionary);
};

using NMYouTubeFeedResult =
    std::variant<NMYouTubeLiveChatMessage, NMYouTubeChannelStatistics, NMYouTubeLiveBroadcastStatistics>;

} // namespace vela
