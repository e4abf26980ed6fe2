#include "libs/social/youtube/NMYouTubeRecords.h"

#include "libs/social/RecordCoding.h"

namespace vela {

namespace {

using Channel = NMYouTubeChannelStatistics;
using Broadcast = NMYouTubeLiveBroadcastStatistics;

// Counts come as texts of digits; anything else is 0.
qint64 countAt(const QVariantMap& json, MemberPath path) {
    const QString text = textAt(json, path);
    return text == text.trimmed() ? text.toLongLong() : 0;
}

void readDate(QDateTime& field, const QVariantMap& json, MemberPath path) {
    if (const QDateTime date = isoDateOf(memberAt(json, path)); date.isValid()) field = date;
}

NMYouTubeLiveChatMessageType messageTypeNamed(const QString& name) {
    using enum NMYouTubeLiveChatMessageType;
    static const QMap<QString, NMYouTubeLiveChatMessageType> types{
        {"textMessageEvent", textMessage},
        {"chatEndedEvent", chatEnded},
        {"messageDeletedEvent", messageDeleted},
        {"newSponsorEvent", newSponsor},
        {"sponsorOnlyModeEndedEvent", sponsorOnlyModeEnded},
        {"sponsorOnlyModeStartedEvent", sponsorOnlyModeStarted},
        {"superChatEvent", superChat},
        {"tombstone", tombstone},
        {"userBannedEvent", userBanned}};
    return types.value(name, unknown);
}

constexpr auto channelFields = [](auto& coder, auto& record) {
    coder.optional("title", record.title);
    coder.optional("description", record.description);
    coder.optional("customUrl", record.customUrl);
    coder("publishedAt", record.publishedAt);
    coder("viewCount", record.viewCount);
    coder("commentCount", record.commentCount);
    coder("subscriberCount", record.subscriberCount);
    coder("hiddenSubscriberCount", record.hiddenSubscriberCount);
    coder("videoCount", record.videoCount);
};

constexpr auto broadcastFields = [](auto& coder, auto& record) {
    coder("viewCount", record.viewCount);
    coder("commentCount", record.commentCount);
    coder("likeCount", record.likeCount);
    coder("dislikeCount", record.dislikeCount);
    coder("favoriteCount", record.favoriteCount);
    coder("actualStartTime", record.actualStartTime);
    coder("actualEndTime", record.actualEndTime);
    coder("scheduledStartTime", record.scheduledStartTime);
    coder("scheduledEndTime", record.scheduledEndTime);
    coder("concurrentViewers", record.concurrentViewers);
    coder.optional("activeLiveChatId", record.activeLiveChatId);
};

} // namespace

NMYouTubeLiveChatAuthor NMYouTubeLiveChatAuthor::parse(const QVariantMap& json) {
    const auto flag = [&](const char* key) { return booleanOf(json.value(key)).value_or(false); };
    return {textAt(json, {"channelId"}),
            urlOf(json.value("channelUrl")),
            textAt(json, {"displayName"}),
            urlOf(json.value("profileImageUrl")),
            flag("isVerified"),
            flag("isChatOwner"),
            flag("isChatSponsor"),
            flag("isChatModerator")};
}

std::optional<NMYouTubeLiveChatMessage> NMYouTubeLiveChatMessage::parse(const QVariantMap& json) {
    if (textAt(json, {"kind"}) != u"youtube#liveChatMessage") return std::nullopt;
    NMYouTubeLiveChatMessage message{.type = messageTypeNamed(textAt(json, {"snippet", "type"})),
                                     .id = textAt(json, {"id"}),
                                     .author = NMYouTubeLiveChatAuthor::parse(json.value("authorDetails").toMap())};
    if (message.type == NMYouTubeLiveChatMessageType::textMessage)
        message.messageText = textAt(json, {"snippet", "textMessageDetails", "messageText"});
    if (message.type == NMYouTubeLiveChatMessageType::messageDeleted)
        message.deletedMessageID = textAt(json, {"snippet", "messageDeletedDetails", "deletedMessageId"});
    if (message.type == NMYouTubeLiveChatMessageType::tombstone) message.deletedMessageID = message.id;
    if (message.type == NMYouTubeLiveChatMessageType::userBanned)
        message.bannedChannelID = textAt(json, {"snippet", "userBannedDetails", "bannedUserDetails", "channelId"});
    readDate(message.publishedAt, json, {"snippet", "publishedAt"});
    return message;
}

std::optional<Channel> NMYouTubeChannelStatistics::parse(const QVariantMap& json) {
    if (textAt(json, {"kind"}) != u"youtube#channel") return std::nullopt;
    const auto count = [&](const char* key) { return countAt(json, {"statistics", key}); };
    Channel record{.title = textAt(json, {"snippet", "title"}),
                   .description = textAt(json, {"snippet", "description"}),
                   .customUrl = urlOf(memberAt(json, {"snippet", "customUrl"})),
                   .viewCount = count("viewCount"),
                   .commentCount = count("commentCount"),
                   .subscriberCount = count("subscriberCount"),
                   .hiddenSubscriberCount = count("hiddenSubscriberCount"),
                   .videoCount = count("videoCount")};
    readDate(record.publishedAt, json, {"snippet", "publishedAt"});
    return record;
}

QVariantMap NMYouTubeChannelStatistics::dictionary() const {
    return encodeRecord(*this, channelFields);
}

std::optional<Channel> NMYouTubeChannelStatistics::fromDictionary(const QVariant& dictionary) {
    return decodeRecord<Channel>(dictionary, channelFields);
}

std::optional<Broadcast> NMYouTubeLiveBroadcastStatistics::parse(const QVariantMap& json) {
    if (textAt(json, {"kind"}) != u"youtube#video") return std::nullopt;
    const auto count = [&](const char* key) { return countAt(json, {"statistics", key}); };
    const char* const details = "liveStreamingDetails";
    Broadcast record{.viewCount = count("viewCount"),
                     .commentCount = count("commentCount"),
                     .likeCount = count("likeCount"),
                     .dislikeCount = count("dislikeCount"),
                     .favoriteCount = count("favoriteCount"),
                     .concurrentViewers = countAt(json, {details, "concurrentViewers"}),
                     .activeLiveChatId = textAt(json, {details, "activeLiveChatId"})};
    readDate(record.actualStartTime, json, {details, "actualStartTime"});
    readDate(record.actualEndTime, json, {details, "actualEndTime"});
    readDate(record.scheduledStartTime, json, {details, "scheduledStartTime"});
    readDate(record.scheduledEndTime, json, {details, "scheduledEndTime"});
    return record;
}

QVariantMap NMYouTubeLiveBroadcastStatistics::dictionary() const {
    return encodeRecord(*this, broadcastFields);
}

std::optional<Broadcast> NMYouTubeLiveBroadcastStatistics::fromDictionary(const QVariant& dictionary) {
    return decodeRecord<Broadcast>(dictionary, broadcastFields);
}

} // namespace vela
