#include "libs/social/boxcast/NMBoxCastClient.h"

#include "libs/social/Gathering.h"
#include "libs/social/SharedClient.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

SharedClient<NMBoxCastClient> sharedClient;

// Handles a list answer: each entry that parses is handed to `complete`, which then says whether to keep it.
template <typename Record, typename Complete>
NMSocialClient::JsonCompletion completingEach(SocialCompletion<QList<Ref<Record>>> done, Complete complete) {
    return [done, complete](const std::optional<QVariant>& json, const Error&) {
        const auto entries = NMSocialClient::validateJSONArray(json);
        if (!entries) return done(std::nullopt, socialError(NMSocialNetworkingJSONError::noArrayProvided));
        const Gathering<Ref<Record>> kept(entries->size(), [done](const auto& records) { done(records, {}); });
        for (qsizetype place = 0; place < entries->size(); ++place) {
            const Ref<Record> record = Record::parse(entries->at(place));
            const auto keepIf = [=](bool isUsable) {
                kept.settle(place, isUsable ? std::optional(record) : std::nullopt);
            };
            if (record)
                complete(record, keepIf);
            else
                keepIf(false);
        }
    };
}

} // namespace

NMBoxCastClient NMBoxCastClient::shared() {
    return sharedClient.get();
}

void NMBoxCastClient::configure(const ApiUrlSource& apiUrl) {
    sharedClient.configure("NMBoxCastClient", apiUrl);
}

void NMBoxCastClient::fetchBroadcastList(const QString& path, const HttpHeaders& authHeader,
                                         SocialCompletion<Broadcasts> done) const {
    const auto addDetails = [client = *this, authHeader](const Ref<NMBoxCastBroadcast>& broadcast, auto keepIf) {
        client.fetchBroadcastDetails(
            "broadcasts/" + percentEncoded(broadcast->id), authHeader,
            [=](const auto& details, const Error&) { keepIf(details && broadcast->parseDetails(*details)); });
    };
    getJSON(path, QVariantMap{{"q", "timeframe:future timeframe:current"}}, authHeader,
            completingEach<NMBoxCastBroadcast>(std::move(done), addDetails));
}

void NMBoxCastClient::fetchChannelList(const QString& path, const HttpHeaders& authHeader,
                                       SocialCompletion<Channels> done) const {
    const auto addBroadcasts = [client = *this, authHeader](const Ref<NMBoxCastChannel>& channel, auto keepIf) {
        client.fetchChannelBroadcasts("channels/" + percentEncoded(channel->id) + "/broadcasts", authHeader,
                                      [=](const std::optional<Broadcasts>& broadcasts, const Error&) {
                                          channel->broadcasts = broadcasts.value_or(Broadcasts());
                                          keepIf(!channel->broadcasts.isEmpty());
                                      });
    };
    getJSON(path, std::nullopt, authHeader, completingEach<NMBoxCastChannel>(std::move(done), addBroadcasts));
}

void NMBoxCastClient::fetchBroadcastDetails(const QString& path, const HttpHeaders& authHeader,
                                            SocialCompletion<QVariantMap> done) const {
    getJSON(path, std::nullopt, authHeader, [done](const std::optional<QVariant>& json, const Error&) {
        const auto details = mapValue(json.value_or(QVariant()));
        done(details, details ? Error() : socialError(NMSocialNetworkingJSONError::noDictionaryProvided));
    });
}

} // namespace vela
