#include "libs/networking/NMHTTPFormPost.h"

#include "platform/net/HttpClient.h"
#include "platform/threads/Log.h"

namespace vela {

QString NMHTTPFormPost::escapedParameterStringForDictionary(const QVariantMap& dictionary) {
    QStringList fields;
    for (auto [key, value] : dictionary.asKeyValueRange()) {
        const QString text = value.typeId() == QMetaType::Bool ? QString::number(value.toInt()) : value.toString();
        fields += QString(key).replace('&', '+') + "=" + QString::fromLatin1(QUrl::toPercentEncoding(text));
    }
    return fields.join('&');
}

QByteArray NMHTTPFormPost::formDataForDictionary(const QVariantMap& dictionary) {
    return escapedParameterStringForDictionary(dictionary).toUtf8();
}

Result<QByteArray> NMHTTPFormPost::postFormData(const QByteArray& data, const QUrl& url) {
    if (data.isEmpty() || url.isEmpty()) return QByteArray();
    auto answer =
        sendRequestAndWait({.url = url,
                            .method = "POST",
                            .headers = {{"Content-Type", "application/x-www-form-urlencoded; charset: UTF-8"}},
                            .body = data});
    if (answer) return answer->body;
    const Error error = answer.error();
    velaLog(LogGeneral, 1,
            QStringLiteral("Error from NSURLConnection: %1\nFor Request: %2\nResponds: %3 bytes")
                .arg(error.localizedDescription(), url.host() + url.path())
                .arg(error.userInfo().value(HttpReceivedDataKey).toByteArray().size()));
    return error;
}

QByteArray NMHTTPFormPost::submitForm() {
    auto answer = postFormData(formDataForDictionary(parameterDict), url);
    error = answer.error();
    return answer ? *answer : error.userInfo().value(HttpReceivedDataKey).toByteArray();
}

} // namespace vela
