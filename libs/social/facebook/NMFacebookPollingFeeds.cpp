#include "libs/social/facebook/NMFacebookPollingFeeds.h"

#include "libs/social/facebook/NMFacebookSocialSourceAPIClient.h"

namespace vela {

namespace {

namespace Graph = NMFacebookSocialSourceAPIClient;

template <typename Feed, typename T, typename Call> Token deliver(const ValueStream<T>& answer, Feed* feed, Call call) {
    return answer.subscribe([weak = weakOf(feed), call](const T& value) {
        const auto self = weak.lock();
        if (const auto delegate = self ? self->delegate.lock() : nullptr) std::invoke(call, *delegate, *self, value);
    });
}

} // namespace

Token NMFacebookPostReactionsFeed::subscribe() {
    return deliver(Graph::getPostReactions(postID, account), this, &Delegate::facebookPostReactionsFeed);
}

Token NMFacebookPollsFeed::subscribe() {
    return deliver(Graph::getLivePolls(liveVideoId, account), this, &Delegate::facebookPollsFeed);
}

Token NMFacebookPageLikesFeed::subscribe() {
    return deliver(Graph::getPageLikes(pageID, account), this, &Delegate::facebookPageLikesFeed);
}

} // namespace vela
