#include "libs/social/facebook/NMFacebookLiveReactionFeed.h"

#include "libs/accounts/web/Printable.h"
#include "libs/accounts/web/WebServices.h"
#include "libs/social/facebook/GraphRequests.h"
#include "libs/social/facebook/NMFacebookSocialSourceAPIClient.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

namespace vela {

static std::optional<QVariantMap> payloadOf(const QString& data, const char* kind) {
    const auto payload = mapValue(readJson(data.toUtf8()).valueOr({}));
    if (!payload)
        printSocialNotice(QStringLiteral("WARNING: Couldn't parse JSON payload from Facebook %1 event %2")
                              .arg(kind, printable(data)));
    return payload;
}

void NMFacebookLiveReactionFeed::setup() {
    const auto weak = weakOf(this);
    {
        std::lock_guard lock(mutex_);
        // So that there are counts before the first reaction.
        countRequest_ = NMFacebookSocialSourceAPIClient::getPostReactions(objectID, account)
                            .subscribe([weak](const FacebookReactions& reactions) {
                                if (const auto self = weak.lock()) self->deliver(reactions);
                            });
    }
    open(Comments, "/live_comments",
         {{"comment_rate", "ten_per_second"}, {"fields", "message,created_time,attachment,from{id,name,picture}"}});
    secondStreamTimer_ = Timer::once(answerQueue(), Seconds(1), [weak] {
        if (const auto self = weak.lock()) self->open(Reactions, "/live_reactions", {});
    });
}

void NMFacebookLiveReactionFeed::open(Stream stream, const QString& edge, const QueryItems& more) {
    const QString token = account.accessToken();
    if (token.isNull() || !isGraphID(objectID)) return;
    const QString query = joinQuery(QueryItems{{"access_token", token}} + more);
    const QUrl url =
        WebServices::shared().url(NMWebServiceProvider::facebook, "streaming", '/' + objectID + edge + '?' + query);
    if (!url.isValid()) return;

    const auto weak = weakOf(this);
    const auto received = [weak, stream](const EventStream::Event& event) {
        if (const auto self = weak.lock())
            stream == Comments ? self->receiveComment(event.data) : self->receiveReactions(event.data);
    };
    const auto closed = [weak, stream](const Error& error, bool willReconnect) {
        if (const auto self = weak.lock(); self && error) self->report(stream, error, willReconnect);
    };
    std::lock_guard lock(mutex_);
    if (isStopped_) return;
    streams_[stream] = std::make_unique<EventStream>(url, HttpHeaders(), answerQueue(),
                                                     EventStream::Handlers{.received = received, .closed = closed});
    streams_[stream]->connect();
}

void NMFacebookLiveReactionFeed::stop() {
    std::lock_guard lock(mutex_);
    isStopped_ = true;
    for (const auto& stream : streams_)
        if (stream) stream->disconnect();
}

void NMFacebookLiveReactionFeed::receiveComment(const QString& data) {
    const auto json = payloadOf(data, "comment");
    if (!json) return;
    const Comment comment{textAt(*json, {"id"}),
                          textAt(*json, {"message"}),
                          stringValue(memberAt(*json, {"from", "name"})).value_or("Anonymous"),
                          isoDateOf(json->value("created_time")),
                          urlOf(memberAt(*json, {"from", "picture", "data", "url"})),
                          urlOf(memberAt(*json, {"attachment", "url"})),
                          urlOf(memberAt(*json, {"attachment", "media", "image", "src"}))};
    if (comment.id.isNull() || comment.message.isNull() || !comment.publishedAt.isValid())
        return printSocialNotice("WARNING: Couldn't extract essential fields from Facebook comment object " +
                                 printable(*json));
    {
        std::lock_guard lock(mutex_);
        countRequest_.reset();
    }
    if (const auto delegate = delegate_.lock()) delegate->facebookLiveReactionFeedReceivedComment(*this, comment);
}

void NMFacebookLiveReactionFeed::receiveReactions(const QString& data) {
    const auto json = payloadOf(data, "reaction");
    if (!json) return;
    const auto elements = objectsOf(json->value("reaction_stream"));
    if (!elements)
        return printSocialNotice("WARNING: Unexpected JSON structure received from Facebook reaction event " +
                                 printable(*json));
    FacebookReactions counts;
    for (const QVariantMap& element : *elements) {
        const QString type = textAt(element, {"key"});
        if (const auto count = wholeNumberOf(element.value("value")); count && !type.isNull())
            counts.insert(type, *count);
    }
    deliver(withTotal(counts));
}

void NMFacebookLiveReactionFeed::deliver(const FacebookReactions& reactions) {
    if (const auto delegate = delegate_.lock()) delegate->facebookLiveReactionFeedReceivedReactions(*this, reactions);
}

void NMFacebookLiveReactionFeed::report(Stream stream, const Error& error, bool willReconnect) {
    if (stream == Comments) {
        const auto reply = dataValue(error.userInfo().value(HttpReceivedDataKey));
        printSocialNotice(reply ? "Error *1*: " + error.localizedDescription() +
                                      ", server response: " + printableBody(*reply)
                                : "Error *2*: " + error.localizedDescription());
    }
    Queue::main().async([self = refOf(this), error, willReconnect] {
        if (const auto delegate = self->delegate_.lock())
            delegate->facebookLiveReactionFeedReceivedError(*self, error, willReconnect);
    });
}

} // namespace vela
