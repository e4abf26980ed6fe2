#include "libs/social/youtube/NMYouTubeClient.h"

#include "libs/accounts/web/WebServices.h"
#include "libs/social/Gathering.h"
#include "libs/social/PageLimit.h"
#include "libs/social/SocialReading.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

using Completion = NMYouTubeClient::Completion;
using Answer = std::optional<QVariantMap>;
using enum NMSocialNetworkingJSONError;

// All pages of one list, one after the other.
struct Listing {
    // Adds a page to the results; false when it is of no use.
    using Take = std::function<bool(const QVariantMap& page, QVariantMap& results)>;

    static void start(const NMYouTubeClient& client, const QString& accessToken, const QString& quotaUser,
                      const QString& path, Take take, Completion done) {
        Listing{client, accessToken, quotaUser, path, std::move(take), std::move(done)}.fetch({});
    }

    // A copy of the listing goes along with the request.
    void fetch(const QString& pageToken) const {
        client.fetchPage(accessToken, quotaUser, path, pageToken,
                         [self = *this](const Answer& page, const Error& error) mutable { self.receive(page, error); });
    }

    void receive(const Answer& page, const Error& error) {
        if (!page)
            return done(results.isEmpty() || isSocialError(error, noDictionaryProvided) ? Answer() : results, error);
        if (!take(*page, results)) return done(std::nullopt, socialError(noValueProvided));
        const auto perPage = wholeNumberOf(memberAt(*page, {"pageInfo", "resultsPerPage"}));
        const auto total = wholeNumberOf(memberAt(*page, {"pageInfo", "totalResults"}));
        const QString next = textAt(*page, {"nextPageToken"});
        if (perPage && total && *perPage < *total && limit.admits(next)) return fetch(next);
        done(results, {});
    }

    NMYouTubeClient client;
    QString accessToken, quotaUser, path;
    Take take;
    Completion done;
    QVariantMap results;
    PageLimit limit;
};

// {item id: {key: what its snippet has under the key}}
Listing::Take itemsByID(const QString& key) {
    return [key](const QVariantMap& page, QVariantMap& results) {
        const auto items = listValue(page.value("items"));
        for (const QVariant& item : items.value_or(QVariantList())) {
            const QString id = textAt(item, {"id"});
            const QVariantMap snippet = memberAt(item, {"snippet"}).toMap();
            if (id.isNull() || snippet.isEmpty()) continue;
            results.insert(id, snippet.contains(key) ? QVariantMap{{key, snippet.value(key)}} : QVariantMap());
        }
        return items.has_value();
    };
}

bool itemList(const QVariantMap& page, QVariantMap& results) {
    QVariantList items = results.take("items").toList();
    if (objectsOf(page.value("items"))) items += page.value("items").toList();
    results.insert("items", items);
    return true;
}

// Lists the active and the upcoming broadcasts side by side. Under a key that both have, lists are joined.
void listBroadcasts(const NMYouTubeClient& client, const QString& accessToken, const QString& quotaUser,
                    const QString& parts, const Listing::Take& take, const Completion& done) {
    const auto join = [done](const Result<QVariantMap>& active, const Result<QVariantMap>& upcoming) {
        if (!active || !upcoming) return done(std::nullopt, active ? upcoming.error() : active.error());
        QVariantMap all = *active;
        for (const auto& [key, value] : upcoming->asKeyValueRange())
            all[key] = listValue(value) ? QVariant(all.value(key).toList() + value.toList()) : value;
        done(all, {});
    };
    const Gathering<Result<QVariantMap>> both(
        2, [join](const auto& lists) { Queue::main().async([join, lists] { join(lists[0], lists[1]); }); });
    const QString path = "/liveBroadcasts?part=" + parts + "&broadcastType=all&broadcastStatus=";
    for (const int place : {0, 1})
        Listing::start(client, accessToken, quotaUser, path + (place == 0 ? "active" : "upcoming"), take,
                       [both, place](const Answer& list, const Error& error) {
                           both.settle(place, error ? Result<QVariantMap>(error) : *list);
                       });
}

} // namespace

NMYouTubeClient NMYouTubeClient::shared() {
    return NMYouTubeClient(
        [] { return WebServices::shared().address(NMWebServiceProvider::youtube, "api", "/youtube/v3"); });
}

void NMYouTubeClient::fetchChannels(const QString& accessToken, const QString& quotaUser, Completion done) const {
    Listing::start(*this, accessToken, quotaUser, "/channels?part=snippet&mine=true", itemsByID("title"),
                   std::move(done));
}

void NMYouTubeClient::fetchLiveChatIDs(const QString& accessToken, const QString& quotaUser,
                                       const QStringList& liveBroadcastIDs, Completion done) const {
    QStringList ids;
    for (const QString& id : liveBroadcastIDs) ids.append(percentEncoded(id));
    Listing::start(*this, accessToken, quotaUser, "/liveBroadcasts?part=snippet&id=" + ids.join("%2C"),
                   itemsByID("liveChatId"), std::move(done));
}

void NMYouTubeClient::fetchLiveBroadcastsBasics(const QString& accessToken, const QString& quotaUser,
                                                Completion done) const {
    listBroadcasts(*this, accessToken, quotaUser, "snippet", itemsByID("title"), done);
}

void NMYouTubeClient::fetchLiveBroadcastsAdvanced(const QString& accessToken, const QString& quotaUser,
                                                  Completion done) const {
    listBroadcasts(*this, accessToken, quotaUser, "id%2Csnippet%2CcontentDetails%2Cstatus", itemList, done);
}

void NMYouTubeClient::fetchLiveChats(const QString& accessToken, const QString& quotaUser, Completion done) const {
    fetchLiveBroadcastsBasics(accessToken, quotaUser, [=, client = *this](const Answer& titles, const Error& error) {
        if (!titles || titles->isEmpty()) return done(titles, error); // YouTube refuses a question about none
        client.fetchLiveChatIDs(accessToken, quotaUser, titles->keys(), [=](const Answer& chatIDs, const Error& error) {
            if (error) return done(std::nullopt, error);
            QVariantMap chats;
            for (const auto& [broadcast, entry] : chatIDs->asKeyValueRange()) {
                const QString chat = textAt(entry, {"liveChatId"});
                if (!chat.isNull() && titles->contains(broadcast)) chats.insert(chat, titles->value(broadcast));
            }
            done(chats, {});
        });
    });
}

void NMYouTubeClient::fetchLiveChatMessages(const QString& accessToken, const QString& quotaUser,
                                            const QString& liveChatID, const QString& pageToken,
                                            Completion done) const {
    fetchPage(accessToken, quotaUser,
              "/liveChat/messages?liveChatId=" + percentEncoded(liveChatID) +
                  "&part=snippet%2CauthorDetails&maxResults=2000",
              pageToken, std::move(done));
}

void NMYouTubeClient::fetchLiveBroadcastsStatistics(const QString& accessToken, const QString& quotaUser,
                                                    const QString& broadcastID, Completion done) const {
    fetchPage(accessToken, quotaUser,
              "/videos?part=liveStreamingDetails%2Cstatistics&id=" + percentEncoded(broadcastID), {}, std::move(done));
}

void NMYouTubeClient::fetchVideoStatistics(const QString& accessToken, const QString& quotaUser, const QString& videoID,
                                           Completion done) const {
    fetchPage(accessToken, quotaUser, "/videos?part=snippet%2Cstatistics&id=" + percentEncoded(videoID), {},
              std::move(done));
}

void NMYouTubeClient::fetchChannelStatistics(const QString& accessToken, const QString& quotaUser,
                                             const QString& channelID, Completion done) const {
    fetchPage(accessToken, quotaUser, "/channels?part=snippet%2Cstatistics&id=" + percentEncoded(channelID), {},
              std::move(done));
}

void NMYouTubeClient::fetchPage(const QString& accessToken, const QString& quotaUser, const QString& path,
                                const QString& pageToken, Completion done) const {
    QString rest = path;
    if (!pageToken.isNull()) rest += "&pageToken=" + percentEncoded(pageToken);
    if (!quotaUser.isNull()) rest += "&quotaUser=" + percentEncoded(quotaUser);
    getJSON(rest, std::nullopt, bearerHeader(accessToken),
            [done](const std::optional<QVariant>& json, const Error& error) {
                const auto page = validateJSONDictionary(json);
                done(page, page || error ? error : socialError(noDictionaryProvided));
            });
}

} // namespace vela
