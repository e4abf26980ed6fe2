#include "libs/social/facebook/FacebookRecords.h"

#include "libs/social/RecordCoding.h"

namespace vela {

FacebookReactions withTotal(FacebookReactions counts) {
    using Range = std::numeric_limits<qint64>;
    counts.remove(ReactionsTotalKey);
    qint64 total = 0;
    for (const qint64 count : std::as_const(counts))
        if (__builtin_add_overflow(total, count, &total)) total = count > 0 ? Range::max() : Range::min();
    counts.insert(ReactionsTotalKey, total);
    return counts;
}

namespace NMFacebookSocialSourceAPIClient {

namespace {

constexpr auto accountFields = [](auto& coder, auto& record) {
    coder("id", record.id);
    coder("name", record.name);
    coder("accessToken", record.accessToken);
};

constexpr auto liveVideoFields = [](auto& coder, auto& record) {
    coder("id", record.id);
    coder("title", record.title);
    coder("description", record.description);
    coder("startTime", record.startTime);
    coder("account", record.account);
};

constexpr auto pageFields = [](auto& coder, auto& record) {
    coder("id", record.id);
    coder("name", record.name);
    coder("account", record.account);
};

constexpr auto pollAnswerFields = [](auto& coder, auto& record) {
    coder("id", record.id);
    coder("answer", record.answer);
    coder("isCorrect", record.isCorrect);
    coder("order", record.order);
    coder("totalVotes", record.totalVotes);
};

constexpr auto pollFields = [](auto& coder, auto& record) {
    coder("videoIdentifier", record.videoIdentifier);
    coder("id", record.id);
    coder("question", record.question);
    coder("isActive", record.isActive);
    coder("answers", record.answers);
};

} // namespace

QVariantMap Account::dictionary() const {
    return encodeRecord(*this, accountFields);
}

std::optional<Account> Account::fromDictionary(const QVariant& dictionary) {
    return decodeRecord<Account>(dictionary, accountFields);
}

QVariantMap LiveVideo::dictionary() const {
    return encodeRecord(*this, liveVideoFields);
}

std::optional<LiveVideo> LiveVideo::fromDictionary(const QVariant& dictionary) {
    return decodeRecord<LiveVideo>(dictionary, liveVideoFields);
}

QVariantMap Page::dictionary() const {
    return encodeRecord(*this, pageFields);
}

std::optional<Page> Page::fromDictionary(const QVariant& dictionary) {
    return decodeRecord<Page>(dictionary, pageFields);
}

QVariantMap PollAnswer::dictionary() const {
    return encodeRecord(*this, pollAnswerFields);
}

std::optional<PollAnswer> PollAnswer::fromDictionary(const QVariant& dictionary) {
    return decodeRecord<PollAnswer>(dictionary, pollAnswerFields);
}

QVariantMap Poll::dictionary() const {
    return encodeRecord(*this, pollFields);
}

std::optional<Poll> Poll::fromDictionary(const QVariant& dictionary) {
    return decodeRecord<Poll>(dictionary, pollFields);
}

} // namespace NMFacebookSocialSourceAPIClient

} // namespace vela
