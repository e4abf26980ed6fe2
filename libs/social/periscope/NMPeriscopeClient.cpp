#include "libs/social/periscope/NMPeriscopeClient.h"

#include "libs/social/SharedClient.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

using Json = std::optional<QVariant>;
using enum NMSocialNetworkingJSONError;

SharedClient<NMPeriscopeClient> sharedClient;

} // namespace

NMPeriscopeClient NMPeriscopeClient::shared() {
    return sharedClient.get();
}

void NMPeriscopeClient::configure(const ApiUrlSource& apiUrl) {
    sharedClient.configure("NMPeriscopeClient", apiUrl);
}

void NMPeriscopeClient::fetchRegion(const QString& path, const HttpHeaders& authHeader, Completion done) const {
    getJSON(path, std::nullopt, authHeader, [done](const Json& json, const Error& error) {
        const auto reply = validateJSONDictionary(json);
        done(reply, reply || error ? error : socialError(noDictionaryProvided));
    });
}

void NMPeriscopeClient::createBroadcast(const QString& path, const HttpHeaders& authHeader,
                                        const QVariantMap& parameters, Completion done) const {
    postJSON(path, parameters, authHeader,
             [done](const Json& json, const Error& error) { done(validateJSONDictionary(json), error); });
}

void NMPeriscopeClient::publishBroadcast(const QString& path, const HttpHeaders& authHeader,
                                         const QVariantMap& parameters, SuccessCompletion done) const {
    postJSON(path, parameters, authHeader, [done](const Json& json, const Error& error) {
        if (!validateJSONDictionary(json)) return done(false, error);
        const bool isRunning = textAt(*json, {"broadcast", "state"}).toLower() == u"running";
        done(isRunning, isRunning ? Error() : socialError(noValueProvided));
    });
}

void NMPeriscopeClient::stopBroadcasting(const QString& path, const HttpHeaders& authHeader,
                                         const QVariantMap& parameters, SuccessCompletion done) const {
    postJSON(path, parameters, authHeader, [done](const Json& json, const Error& error) {
        if (validateJSONDictionary(json)) return done(false, socialError(noValueProvided));
        done(json && mapValue(*json), error);
    });
}

void NMPeriscopeClient::fetchBroadcastsList(const QString& path, const HttpHeaders& authHeader, Completion done) const {
    getJSON(path, std::nullopt, authHeader, [done](const Json& json, const Error& error) {
        const auto reply = validateJSONDictionary(json);
        if (reply && !validateJSONArray(reply->value("broadcasts")))
            return done(std::nullopt, socialError(noValueProvided));
        done(reply, error);
    });
}

void NMPeriscopeClient::fetchBrodcastDetails(const QString& path, const HttpHeaders& authHeader,
                                             const QVariantMap& parameters, Completion done) const {
    getJSON(path, parameters, authHeader, [done](const Json& json, const Error& error) {
        const auto reply = validateJSONDictionary(json);
        done(reply, !reply && json && mapValue(*json) ? socialError(noDictionaryProvided) : error);
    });
}

} // namespace vela
