#include "app/kinds/streaming/HYStreamRTMPSettings.h"

#include "platform/object/NotificationCenter.h"

#include <QRegularExpression>

namespace vela {

QUrl streamServerUrl(const QString& text) {
    const QString address = text.trimmed();
    if (address.contains("://")) return QUrl(address);
    return QUrl((address.startsWith("//") ? "rtmp:" : "rtmp://") + address);
}

const Fields& HYStreamRTMPSettings::texts() {
    static const Fields fields{
        {.key = "ingestServerUrlString", .storedKey = "server", .undoName = undoName("ServerURL", "Change Server URL")},
        {.key = "broadcastServerUrlString",
         .storedKey = "broadcastServer",
         .undoName = undoName("BroadcastServerURL", "Change Public URL")},
        {.key = "streamKey", .undoName = undoName("StreamKey", "Change Stream Key")},
        {.key = "username", .undoName = undoName("UserName", "Change User Name")},
        {.key = "password", .undoName = undoName("Password", "Change Password"), .isStored = false}};
    return fields;
}

void HYStreamRTMPSettings::leaveUndoToOwner(const QStringList& keyPaths) {
    removeKVOObservers();
    undoneByOwner_ = keyPaths;
    undoneHere_ = {};
    for (const Field& field : texts())
        if (isPropertyUndoable(field.key)) undoneHere_ = undoneHere_ + Fields{field};
    addKVOObservers();
}

void HYStreamRTMPSettings::serverDidChange() {
    NotificationCenter::shared().post(HYStreamingSettingsServerHasChangedNotification, nullptr);
}

bool HYStreamRTMPSettings::areFullSettingsProvided() const {
    return areRequiredSettingsProvided() && !broadcastServerUrlString().isNull() && !streamKey().isNull() &&
           !username().isNull() && !password().isNull();
}

QUrl HYStreamRTMPSettings::createRTMPUrlWithVideoDataRateValue(int64_t videoDataRate) const {
    QString text = ingestServerUrlString().trimmed();
    if (text.isEmpty()) return {};
    const QString host = streamServerUrl(text).host();
    if (QString key = streamKey().trimmed(); !key.isEmpty()) {
        key.replace("%i", QString::number(videoDataRate)).replace('#', "%23");
        const QString base = text.section('?', 0, 0);
        text.insert(base.size(), base.endsWith('/') ? key : '/' + key);
    }
    QUrl url = streamServerUrl(text);
    if (!url.isValid() || host.isEmpty() || url.host() != host) return {}; // else the key would name the host
    if (url.port() < 0) url.setPort(url.scheme() == "rtmps" ? 443 : 1935);
    if (url.userName().isEmpty() && !username().isEmpty()) url.setUserName(username, QUrl::DecodedMode);
    if (url.password().isEmpty() && !password().isEmpty()) url.setPassword(password, QUrl::DecodedMode);
    return url.isValid() ? url : QUrl();
}

// By pattern, since an address with a mistake in it has its secrets all the same.
QString HYStreamRTMPSettings::ingestServerWithoutSecrets() const {
    static const QRegularExpression login(R"(^((?:[^/]*//)?+(?!\[)[^:/]*):(?:[^/]*|(?!\d*/).*)@)");
    static const QRegularExpression streamName(R"(^((?:[^/]*//)?+[^/]*/.+)/[^/]+$)");
    QString text = ingestServerUrlString;
    text = text.replace(login, R"(\1@)").section('?', 0, 0); // servers take tokens and passwords in the query
    const bool hasKey = streamKey().isEmpty() || text.endsWith('/' + streamKey());
    if (hasKey) text.replace(streamName, R"(\1)");
    return text;
}

QVariantMap HYStreamRTMPSettings::dictionaryRepresentation() const {
    const auto present = [](const QString& text) { return text.isNull() ? QString("") : text; };
    return {{"server", present(ingestServerWithoutSecrets())},
            {"broadcastServer", present(broadcastServerUrlString)},
            {"username", present(username)}};
}

QVariantMap HYStreamRTMPSettings::privacySensitiveDictionaryRepresentation() const {
    const QString mask = QStringLiteral("XXXXXX");
    QVariantMap dictionary = dictionaryRepresentation();
    if (!streamKey().isEmpty()) dictionary["streamKey"] = mask;
    if (!password().isEmpty()) dictionary["password"] = mask;
    return dictionary;
}

void HYStreamRTMPSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    texts().restore(*this, dictionary);
}

void HYStreamRTMPSettings::restorePropertyValuesToDefaultValues() {
    ingestServerUrlString = QString();
    broadcastServerUrlString = QString();
    streamKey = "";
    username = "";
    password = "";
    showPassword = false;
}

} // namespace vela
