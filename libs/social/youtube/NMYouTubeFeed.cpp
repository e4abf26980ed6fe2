#include "libs/social/youtube/NMYouTubeFeed.h"

#include "libs/social/SocialReading.h"

namespace vela {

static Seconds intervalAskedFor(const QVariantMap& json) {
    constexpr Seconds longest = std::chrono::hours(24); // more is nonsense
    return std::min(longest, Seconds(wholeNumberOf(json.value("pollingIntervalMillis")).value_or(0) / 1000.0));
}

// So YouTube refuses a page that it does not know any more, as after hours without a line.
static bool isBadRequest(const Error& error) {
    const auto refusal = errorResponseOf(error);
    return refusal && wholeNumberOf(memberAt(*refusal, {"error", "code"})) == 400;
}

void NMYouTubeFeed::setup() {
    scheduleNextPoll(Seconds(0));
}

Ref<NMYouTubeFeedDelegate> NMYouTubeFeed::delegate() const {
    std::lock_guard lock(mutex_);
    return delegate_.lock();
}

void NMYouTubeFeed::invalidate() {
    std::lock_guard lock(mutex_);
    delegate_.reset();
    timer_.cancel();
}

void NMYouTubeFeed::scheduleNextPoll(Seconds delay) {
    std::lock_guard lock(mutex_);
    timer_ = Timer::once(Queue::main(), delay, [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->timerFiredHandler();
    });
}

void NMYouTubeFeed::timerFiredHandler() {
    const auto owner = delegate();
    const QString token = owner ? owner->youTubeFeedRequestsAccessToken(*this) : QString();
    if (token.isNull()) return;
    fetch(token, [weak = weakOf(this)](const std::optional<QVariantMap>& json, const Error& error) {
        if (const auto self = weak.lock()) self->receive(json, error);
    });
}

void NMYouTubeFeed::receive(const std::optional<QVariantMap>& json, const Error& error) {
    const auto owner = delegate();
    if (!owner) return printSocialNotice("timerFiredHandler(_:): Delegate disappeared!");
    if (isExpiredTokenError(error))
        return owner->youTubeFeedRequestsAccessTokenRefresh(
            *this, [self = refOf(this)](const QString& token) { self->resumeAfterRenewal(token); });
    if (isBadRequest(error)) results({}); // which forgets the page
    if (!json) return owner->youTubeFeedDidFail(*this, error);

    const Results found = results(*json); // first: the next poll may need what this one has said
    scheduleNextPoll(
        std::max({owner->youTubeFeedRefreshInterval(*this), intervalAskedFor(*json), YouTubeQuota::pauseFor(units())}));
    if (found) owner->youTubeFeedDidRespond(*this, *found);
}

void NMYouTubeFeed::resumeAfterRenewal(const QString& token) {
    const auto owner = delegate();
    if (!owner) return;
    if (token.isNull()) return owner->youTubeFeedDidFail(*this, {});
    scheduleNextPoll(owner->youTubeFeedRefreshInterval(*this));
}

auto NMYouTubeFeed::recordsIn(const QVariantMap& json, std::optional<NMYouTubeFeedResult> (*parse)(const QVariantMap&))
    -> Results {
    const auto items = objectsOf(json.value("items"));
    if (!items || items->isEmpty()) return std::nullopt;
    QList<NMYouTubeFeedResult> records;
    for (const QVariantMap& item : *items)
        if (auto record = parse(item)) records.append(std::move(*record));
    return records;
}

} // namespace vela
