#pragma once

#include "libs/social/NMSocialClient.h"
#include "libs/social/boxcast/NMBoxCastRecords.h"

namespace vela {

// Reads what an account can stream to at BoxCast. Completions run on the `answerQueue` or the main queue. An
// empty list gives the error `noArrayProvided`, and one of which a part could not be had the error of that request.
// Entries that are of no use are left out, the rest keeps its order.
class NMBoxCastClient : public NMSocialClient {
public:
    using Broadcasts = QList<Ref<NMBoxCastBroadcast>>;
    using Channels = QList<Ref<NMBoxCastChannel>>;
    using NMSocialClient::NMSocialClient;

    // Without an address until it is configured. Only the first configuration counts.
    static NMBoxCastClient shared();
    static void configure(const ApiUrlSource& apiUrl);

    // Current and future broadcasts that have an ingest address.
    void fetchBroadcastList(const QString& path, const HttpHeaders& authHeader,
                            SocialCompletion<Broadcasts> done) const;
    void fetchChannelBroadcasts(const QString& path, const HttpHeaders& authHeader,
                                SocialCompletion<Broadcasts> done) const {
        fetchBroadcastList(path, authHeader, std::move(done));
    }
    // The channels that have such broadcasts, with them.
    void fetchChannelList(const QString& path, const HttpHeaders& authHeader, SocialCompletion<Channels> done) const;
    void fetchBroadcastDetails(const QString& path, const HttpHeaders& authHeader,
                               SocialCompletion<QVariantMap> done) const;
};

} // namespace vela
