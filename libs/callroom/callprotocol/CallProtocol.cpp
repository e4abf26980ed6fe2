#include "libs/callroom/callprotocol/CallProtocol.h"

#include "platform/data/Json.h"
#include "platform/data/Values.h"

namespace vela {

static QString baseOf(const QString& service) {
    QString base = service.trimmed();
    while (base.endsWith(u'/')) base.chop(1);
    return base;
}

QByteArray CallMessage::json() const {
    return writeJson(QVariantMap{{"topic", topic}, {"event", event}, {"payload", payload}, {"ref", ref}}).valueOr({});
}

std::optional<CallMessage> CallMessage::fromJson(const QByteArray& json) {
    const QVariantMap map = mapValue(readJson(json).valueOr({})).value_or(QVariantMap());
    const auto topic = stringValue(map["topic"]), event = stringValue(map["event"]);
    const auto payload = mapValue(map["payload"]);
    if (!topic || !event || !payload) return std::nullopt;
    return CallMessage{*topic, *event, *payload, stringValue(map["ref"]).value_or(QString())};
}

QUrl CallProtocol::channelsURL(const QString& service) {
    return QUrl(baseOf(service) + channelsPath);
}

QUrl CallProtocol::channelURL(const QString& service, const QString& callID) {
    return QUrl(baseOf(service) + channelsPath + u'/' + QString::fromLatin1(QUrl::toPercentEncoding(callID, {}, ".")));
}

QUrl CallProtocol::socketURL(const QString& service) {
    QUrl url(baseOf(service) + socketPath);
    url.setScheme(url.scheme() == "http" ? "ws" : "wss");
    return url;
}

QString CallProtocol::guestLink(const QString& service, const QString& callID) {
    return baseOf(service) + "/#" + QString::fromLatin1(QUrl::toPercentEncoding(callID));
}

QString CallProtocol::callIDIn(const QString& text) {
    const qsizetype mark = text.indexOf("/#");
    return mark < 0 ? text : QUrl::fromPercentEncoding(text.mid(mark + 2).trimmed().toUtf8());
}

} // namespace vela
