#pragma once

#include "libs/social/NMSocialClient.h"
#include "libs/social/screen9/NMScreen9Records.h"

namespace vela {

// Reads an account's live channels at Screen9. Completions run on the `answerQueue` or the main queue. A list that
// can't be had, for whatever reason, gives the error `noDictionaryProvided`; entries that are of no use are left out.
class NMScreen9Client : public NMSocialClient {
public:
    using Channels = QList<Ref<NMScreen9LiveChannel>>;
    using Events = QList<NMScreen9Event>;
    using NMSocialClient::NMSocialClient;

    // Without an address until it is configured. Only the first configuration counts.
    static NMScreen9Client shared();
    static void configure(const ApiUrlSource& apiUrl);

    // The channels that have events, in the platform's order, each with its own.
    void fetchLiveChannelList(const QString& path, const QString& accountId, const HttpHeaders& authHeader,
                              SocialCompletion<Channels> done) const;
    void fetchEventList(const QString& path, const HttpHeaders& authHeader, SocialCompletion<Events> done) const;

private:
    void fetchItems(const QString& path, const HttpHeaders& authHeader,
                    SocialCompletion<QList<QVariantMap>> done) const;
};

} // namespace vela
