#pragma once

#include "libs/social/errors/SocialErrors.h"
#include "platform/net/HttpClient.h"

namespace vela {

// Called exactly once. There may be neither a value nor an error: test the value.
template <typename T> using SocialCompletion = std::function<void(const std::optional<T>& value, const Error& error)>;

// {"Authorization": "Bearer …"}
HttpHeaders bearerHeader(const QString& accessToken);

// Sends requests to one web API: to its address, followed by a path as it stands. Only the status 200 is a success. A
// JSON answer that announces further pages is joined with them. A value without state; from any thread.
//
// A request that can't be formed completes at once. A JSON answer of one page completes on the `answerQueue`; all
// errors, joined pages and raw data on the main queue.
class NMSocialClient {
public:
    using Parameters = std::optional<QVariantMap>;     // sent as a JSON body, also with GET
    using JsonCompletion = SocialCompletion<QVariant>; // a map or a list
    using DataCompletion = SocialCompletion<QByteArray>;
    using ApiUrlSource = std::function<QString()>; // asked for each request

    // Without an address, or with an empty one, every request fails with `urlNotProvided`.
    NMSocialClient() = default;
    explicit NMSocialClient(const QString& apiUrl) : apiUrl_([apiUrl] { return apiUrl; }) {}
    explicit NMSocialClient(ApiUrlSource apiUrl) : apiUrl_(std::move(apiUrl)) {}

    QString apiUrl() const { return apiUrl_ ? apiUrl_() : QString(); }

    void getJSON(const QString& path, const Parameters& body, const HttpHeaders& headers, JsonCompletion done) const;
    void postJSON(const QString& path, const Parameters& body, const HttpHeaders& headers, JsonCompletion done) const;
    // Nobody calls it yet.
    void putJSON(const QString& path, const Parameters& body, const HttpHeaders& headers, JsonCompletion done) const;

    // A body that is no JSON object or list comes together with an error that says so.
    void get(const QString& path, const Parameters& body, const HttpHeaders& headers, DataCompletion done) const;
    void post(const QString& path, const Parameters& body, const HttpHeaders& headers, DataCompletion done) const;
    void deleteWithPath(const QString& path, const HttpHeaders& headers, DataCompletion done) const;

    // Empty when the answer is usable.
    static Error validateResponse(const Result<HttpAnswer>& answer);
    // None when it is of another kind, or empty.
    static std::optional<QVariantList> validateJSONArray(const std::optional<QVariant>& json);
    static std::optional<QVariantMap> validateJSONDictionary(const std::optional<QVariant>& json);
    static Result<QVariant> parseJSON(const QByteArray& data);
    // Two lists, or two maps of which the second wins.
    static Result<QVariant> append(const QVariant& first, const QVariant& second);

private:
    class PageChain;
    void requestJSON(const char* method, const QString& path, const Parameters& body, const HttpHeaders& headers,
                     JsonCompletion done) const;
    void requestData(const char* method, const QString& path, const Parameters& body, const HttpHeaders& headers,
                     DataCompletion done) const;

    ApiUrlSource apiUrl_;
};

} // namespace vela
