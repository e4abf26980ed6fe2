#include "libs/social/backend/NMNembaAPIClient.h"

#include "libs/social/NMSocialClient.h"
#include "libs/social/SocialReading.h"

namespace vela {

void NMNembaAPIClient::checkChannelID(const QString& url, const QString& channel, const QVariantMap& infoDictionary,
                                      const NMUserAccount& account,
                                      std::function<void(bool, const Error&)> completion) {
    const QString token = account.accessToken();
    if (token.isNull()) return completion(false, socialError(NetworkError::noAccessToken));
    HttpRequest request{.url = urlOf(QString(url + "/api/channels/" + percentEncoded(channel))),
                        .headers = bearerHeader(token)};
    const bool leavesPath = channel == u"." || channel == u".."; // however they are encoded
    if (request.url.host().isEmpty() || leavesPath)
        return completion(false, socialError(NetworkError::invalidRequestURL));

    if (const QString identifier = textAt(infoDictionary, {"CFBundleIdentifier"}); !identifier.isNull())
        request.headers.set("X-Nemba-App-Identifier", identifier.toUtf8());
    if (QString version = textAt(infoDictionary, {"CFBundleVersion"}); !version.isNull())
        request.headers.set("X-Nemba-App-Version", version.remove('M').toUtf8());
    sendToService(request, [completion = std::move(completion)](Result<HttpAnswer> answer) {
        const bool isUsable = answer && answer->status == 200;
        completion(isUsable, isUsable ? Error() : socialError(NetworkError::invalidResponse));
    });
}

} // namespace vela
