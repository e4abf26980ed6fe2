#include "app/remote/server/RemoteExchange.h"

#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/server/AccessRules.h"
#include "platform/data/Gzip.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

#include <QUuid>

namespace vela {

namespace {

const QString ErrorDomain = QStringLiteral("HYHTTPServer");
thread_local bool isFromPanel = false;

HttpServerAnswer documentAnswer(int status, const QVariantMap& document, HttpHeaders headers = {}) {
    headers.set("Content-Type", "application/vnd.api+json");
    return {status, headers, writeJson(jsonValue(document)).value()};
}

bool acceptsGzip(const HttpServerRequest& request) {
    for (const QByteArray& coding : request.headers.value("Accept-Encoding").toLower().replace(" ", "").split(','))
        if (coding == "gzip" || (coding.startsWith("gzip;q=") && coding.mid(7).toDouble() > 0)) return true;
    return false;
}

} // namespace

const QByteArray& panelPass() {
    static const QByteArray pass = QUuid::createUuid().toByteArray(QUuid::Id128);
    return pass;
}

PanelRequest::PanelRequest(const HttpServerRequest& request) {
    isFromPanel = request.headers.value("X-VelaCast-Panel") == panelPass();
}

PanelRequest::~PanelRequest() {
    isFromPanel = false;
}

bool PanelRequest::isHere() {
    return isFromPanel;
}

bool areRequestsProtected() {
    return HYHTTPSecurityProvider::shared().isProtected();
}

Error apiError(int status, const QString& description) {
    return Error::describing(ErrorDomain, status, description);
}

HttpServerAnswer errorAnswer(const Error& error) {
    const int status = error.domain() == ErrorDomain ? int(error.code()) : 500;
    const QVariantMap entry{{"status", QString::number(status)},
                            {"title", status == 401 ? QStringLiteral("Not Authorized") : httpReason(status)},
                            {"description", error.localizedDescription()}};
    return documentAnswer(status, {{"errors", QVariantList{entry}}});
}

QVariant jsonValue(const QVariant& value) {
    switch (value.typeId()) {
    case QMetaType::QString:
    case QMetaType::QStringList:
        return value;
    case QMetaType::QVariantList: {
        QVariantList list = value.toList();
        for (QVariant& entry : list) entry = jsonValue(entry);
        return list;
    }
    case QMetaType::QVariantMap: {
        QVariantMap map = value.toMap();
        for (QVariant& entry : map) entry = jsonValue(entry);
        return map;
    }
    default:
        return isNumber(value) && std::isfinite(value.toDouble()) ? value : jsonNull();
    }
}

void RemoteExchange::send(HttpServerAnswer answer) const {
    if (!connection) return;
    addCommonHeaders(answer.headers);
    const QByteArray type = answer.headers.value("Content-Type");
    if (answer.body.size() >= 1024 && (type.contains("json") || type.startsWith("text/"))) {
        answer.headers.set("Vary", "Accept-Encoding");
        if (const QByteArray packed = acceptsGzip(request) ? gzippedData(answer.body).valueOr({}) : QByteArray();
            !packed.isEmpty()) {
            answer.body = packed;
            answer.headers.set("Content-Encoding", "gzip");
        }
    }
    connection->send(std::move(answer));
}

void RemoteExchange::sendDocument(int status, const QVariantMap& document, HttpHeaders headers) const {
    if (connection) send(documentAnswer(status, document, std::move(headers)));
}

void RemoteExchange::sendError(const Error& error) const {
    send(errorAnswer(error));
}

void RemoteExchange::sendAllowedMethods(const QByteArrayList& methods) const {
    HttpServerAnswer answer = errorAnswer(apiError(405, "Allowed methods: " + QString::fromLatin1(methods.join(", "))));
    answer.headers.set("Allow", methods.join(", "));
    send(answer);
}

} // namespace vela
