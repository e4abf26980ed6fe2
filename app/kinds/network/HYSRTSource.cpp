#include "app/kinds/network/HYSRTSource.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/base/uikit/values/Addresses.h"
#include "app/core/sources/SourceKind.h"
#include "app/kinds/network/SrtConnection.h"
#include "platform/data/Values.h"
#include "platform/media/live/LiveStream.h"
#include "platform/object/Try.h"

#include <QUrlQuery>

namespace vela {

namespace {

const bool added =
    addSourceKind<HYSRTSource>("HYSRTSource", "com.nemba.velaCast.sources.srtSource",
                               SourceTemplateRecord{.className = "HYSRTSourceTemplate",
                                                    .name = "SRT",
                                                    .categoryKey = "Remote Source",
                                                    .order = 30,
                                                    .iconType = "HYImageSRTType",
                                                    .helpText = "Receive a stream from an encoder over SRT.",
                                                    .otherWords = "network feed phone camera"});

const QString passphraseKey = QStringLiteral("srtSourcePassphrase");

Error refusal(const QString& text) {
    return Error::describing(QStringLiteral("com.nemba.velacast.srt"), 2, text);
}

} // namespace

const Fields HYSRTSource::fields{
    {.key = "srtConnectionMode",
     .apiKey = "connection-mode",
     .name = "Mode",
     .description = "Whether the source calls the sender or listens for it.",
     .choices = {"caller", "listener"}},
    {.key = "srtHost", .apiKey = "host", .name = "Host", .description = "Whom to call."},
    {.key = "srtPort", .apiKey = "port", .name = "Port", .description = "The UDP port.", .min = 1, .max = 65535},
    {.key = "srtLatency",
     .apiKey = "latency",
     .name = "Latency",
     .description = "The time in which lost packets can be sent again.",
     .min = 20,
     .max = 8000,
     .unit = "ms"},
    {.key = "passphrase", .name = "Passphrase", .isStored = false},
    {.key = "srtStreamID", .apiKey = "stream-id", .name = "Stream ID", .description = "Names the stream."},
    {.key = "keepActive",
     .apiKey = "keep-active",
     .name = "Keep Active",
     .description = "Stays connected while nothing shows it.",
     .storedKey = "KeepActive"}};

void HYSRTSource::setup() {
    NetworkSource::setup();
    nameFallback = QStringLiteral("SRT");
    setNumberedIcons(HYImageSRTType);
}

Result<void> HYSRTSource::setupWithProperties(const QVariantMap& properties) {
    openPassphrase(stringValue(properties[passphraseKey]).value_or(QString()));
    return NetworkSource::setupWithProperties(properties);
}

void HYSRTSource::openPassphrase(const QString& sealed) {
    passphrase = sealedPassphrase_.open(sealed)[passphraseKey].toString();
    setMissingSecrets(sealedPassphrase_.obstacle(), [this] {
        openPassphrase(sealedPassphrase_.seal({{passphraseKey, passphrase()}}));
    });
}

QVariantMap HYSRTSource::dictionaryRepresentation() const {
    QVariantMap dictionary = NetworkSource::dictionaryRepresentation();
    dictionary[passphraseKey] = sealedPassphrase_.seal({{passphraseKey, passphrase()}});
    return dictionary;
}

// Relays and encoders tell all in one address, whose passphrase must not stay in the name of a host.
QString HYSRTSource::takeAddress(const QString& typed) {
    const QUrl address(typed.trimmed().replace('#', "%23")); // stream IDs begin with one
    if (address.scheme() != "srt") return typed.trimmed();
    const QUrlQuery query(address);
    Notices notices; // all at once, or the former host would be called with this passphrase
    if (address.port() > 0) srtPort.set(address.port(), notices);
    for (auto [name, setting] : {std::pair("streamid", &srtStreamID), {"passphrase", &passphrase}})
        if (query.hasQueryItem(name)) setting->set(query.queryItemValue(name, QUrl::FullyDecoded), notices);
    srtHost.set(address.host(), notices);
    notices.deliver();
    return srtHost();
}

Result<void> HYSRTSource::validateValueForKey(const QString& key, QVariant& value) {
    const qsizetype length = value.toString().toUtf8().size();
    if (key == "passphrase" && length > 0 && (length < 10 || length > 79))
        return refusal("The passphrase must have 10 to 79 characters.");
    if (key == "srtHost") value = takeAddress(value.toString());
    return NetworkSource::validateValueForKey(key, value);
}

QString HYSRTSource::url() const {
    QUrl address;
    address.setScheme("srt");
    address.setHost(isCaller() ? srtHost() : localIPv4Address());
    address.setPort(srtPort());
    if (!srtStreamID().isEmpty()) address.setQuery(QUrlQuery{{"streamid", srtStreamID()}});
    return address.toString(QUrl::FullyEncoded);
}

QString HYSRTSource::summaryLine() const {
    if (!isCaller()) return QStringLiteral("Listener on port %1").arg(srtPort());
    return srtHost().isEmpty() ? QStringLiteral("No host") : QStringLiteral("%1:%2").arg(srtHost()).arg(srtPort());
}

QStringList HYSRTSource::availableActions() const {
    return isCaller() ? QStringList{"connect", "disconnect", "reconnect"} : QStringList{"start", "stop"};
}

Result<void> HYSRTSource::performAction(const QString& action) {
    if (!availableActions().contains(action)) return NetworkSource::performAction(action);
    action == "stop" || action == "disconnect" ? disconnect() : connect();
    return {};
}

QStringList HYSRTSource::connectionKeys() const {
    return {"srtConnectionMode", "srtHost", "srtPort", "srtLatency", "srtStreamID", "passphrase"};
}

Reach HYSRTSource::reach() const {
    if (!isCaller()) return {QStringLiteral("Let others send to this computer"), summaryLine()};
    return {QStringLiteral("Connect to the sender"), srtHost().isEmpty() ? QString() : summaryLine()};
}

Result<NetworkSource::Attempt> HYSRTSource::attempt() const {
    if (isCaller() && srtHost().isEmpty()) return refusal("No host is given.");
    TRY(const auto settings,
        granted(SrtSettings{!isCaller(), srtHost(), srtPort(), srtLatency(), srtStreamID(), passphrase()}));
    return Attempt([settings](Run& run) -> Result<void> {
        const auto isStopped = [&run] { return run.isStopped(); };
        // A caller tries many times a second.
        const auto refused = [run = run.shared_from_this(), last = std::make_shared<QString>()](const QString& why) {
            Queue::main().async([=] {
                if (std::exchange(*last, why) != why) run->log(why);
            });
        };
        SrtConnection connection;
        if (settings->listens) TRY(connection.listen(settings, refused));
        for (;;) { // a listener takes one sender after another
            run.tell(settings->listens ? QStringLiteral("Listening on port %1.").arg(settings->port)
                                       : QStringLiteral("Calling %1:%2.").arg(settings->host).arg(settings->port));
            TRY(settings->listens ? connection.accept(isStopped) : connection.call(settings, isStopped));
            run.tell("Connected with " + connection.peerAddress() + '.');
            Result<void> played = run.play({.format = "mpegts",
                                            .read = [&](std::span<uint8_t> into) { return connection.read(into); },
                                            .patience = 10 + settings->latency / 1000.0});
            if (played) played = refusal("The sender has gone.");
            if (!settings->listens || run.isStopped()) return played;
            run.tell(played.error().localizedDescription(), true);
        }
    });
}

} // namespace vela
