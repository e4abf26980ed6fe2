#pragma once

#include "libs/social/NMSocialClient.h"

namespace vela {

// Creates, publishes and stops broadcasts at Periscope. Paths and parameters are the caller's. No dictionary, or false,
// is a failure also when no error comes with it. Completions run where the base's do.
class NMPeriscopeClient : public NMSocialClient {
public:
    using Completion = SocialCompletion<QVariantMap>;
    using SuccessCompletion = std::function<void(bool hasSucceeded, const Error& error)>;
    using NMSocialClient::NMSocialClient;

    // Without an address until it is configured. Only the first configuration counts.
    static NMPeriscopeClient shared();
    static void configure(const ApiUrlSource& apiUrl);

    void fetchRegion(const QString& path, const HttpHeaders& authHeader, Completion done) const;
    // The answer is what `NMPeriscopeBroadcast::parse` takes.
    void createBroadcast(const QString& path, const HttpHeaders& authHeader, const QVariantMap& parameters,
                         Completion done) const;
    void publishBroadcast(const QString& path, const HttpHeaders& authHeader, const QVariantMap& parameters,
                          SuccessCompletion done) const;
    void stopBroadcasting(const QString& path, const HttpHeaders& authHeader, const QVariantMap& parameters,
                          SuccessCompletion done) const;
    // The whole answer, when it lists any "broadcasts". Nobody calls it yet.
    void fetchBroadcastsList(const QString& path, const HttpHeaders& authHeader, Completion done) const;
    void fetchBrodcastDetails(const QString& path, const HttpHeaders& authHeader, const QVariantMap& parameters,
                              Completion done) const; // nobody calls it yet
};

} // namespace vela
