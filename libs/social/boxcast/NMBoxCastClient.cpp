#include "libs/social/boxcast/NMBoxCastClient.h"

#include "libs/social/Gathering.h"
#include "libs/social/SharedClient.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

SharedClient<NMBoxCastClient> sharedClient;

// Handles a list answer: each entry that parses is handed to `complete`, which then says whether to keep it. When one
// could not be completed there is no list, since nobody could tell that it is missing.
template <typename Record, typename Complete>
NMSocialClient::JsonCompletion completingEach(SocialCompletion<QList<Ref<Record>>> done, Complete complete) {
    return [done, complete](const std::optional<QVariant>& json, const Error& error) {
        const auto entries = NMSocialClient::validateJSONArray(json);
        if (!entries)
            return done(std::nullopt, error ? error : socialError(NMSocialNetworkingJSONError::noArrayProvided));
        using Outcome = Result<Ref<Record>>;
        const Gathering<Outcome> kept(entries->size(), [done](const QList<Outcome>& outcomes) {
            QList<Ref<Record>> records;
            for (const Outcome& outcome : outcomes) {
                if (!outcome) return done(std::nullopt, outcome.error());
                records.append(*outcome);
            }
            done(records, {});
        });
        for (qsizetype place = 0; place < entries->size(); ++place) {
            const Ref<Record> record = Record::parse(entries->at(place));
            const auto keepIf = [=](bool isUsable, const Error& failure) {
                if (isOutage(failure)) return kept.settle(place, Outcome(failure));
                kept.settle(place, isUsable ? std::optional(Outcome(record)) : std::nullopt);
            };
            record ? complete(record, keepIf) : keepIf(false, {});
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
        client.fetchBroadcastDetails("broadcasts/" + percentEncoded(broadcast->id), authHeader,
                                     [=](const auto& details, const Error& error) {
                                         keepIf(details && broadcast->parseDetails(*details), error);
                                     });
    };
    getJSON(path, QVariantMap{{"q", "timeframe:future timeframe:current"}}, authHeader,
            completingEach<NMBoxCastBroadcast>(std::move(done), addDetails));
}

void NMBoxCastClient::fetchChannelList(const QString& path, const HttpHeaders& authHeader,
                                       SocialCompletion<Channels> done) const {
    const auto addBroadcasts = [client = *this, authHeader](const Ref<NMBoxCastChannel>& channel, auto keepIf) {
        client.fetchChannelBroadcasts("channels/" + percentEncoded(channel->id) + "/broadcasts", authHeader,
                                      [=](const std::optional<Broadcasts>& broadcasts, const Error& error) {
                                          channel->broadcasts = broadcasts.value_or(Broadcasts());
                                          keepIf(!channel->broadcasts.isEmpty(), error);
                                      });
    };
    getJSON(path, std::nullopt, authHeader, completingEach<NMBoxCastChannel>(std::move(done), addBroadcasts));
}

void NMBoxCastClient::fetchBroadcastDetails(const QString& path, const HttpHeaders& authHeader,
                                            SocialCompletion<QVariantMap> done) const {
    getJSON(path, std::nullopt, authHeader, [done](const std::optional<QVariant>& json, const Error& error) {
        const auto details = mapValue(json.value_or(QVariant()));
        if (details) return done(details, {});
        done(std::nullopt, error ? error : socialError(NMSocialNetworkingJSONError::noDictionaryProvided));
    });
}

} // namespace vela
