#include "app/kinds/streaming/services/HYCustomStreamingService.h"

#include "libs/mediawriters/rtmp/RtmpAddress.h"
#include "platform/data/Secrets.h"

namespace vela {

bool HYCustomStreamingService::readyForStreaming() const {
    return !streamRTMPSettings->ingestServerUrlString().isEmpty() && !lacksStoredKey() && namesStream();
}

// With a key, or with a server's address that ends in one.
bool HYCustomStreamingService::namesStream() const {
    const auto own = streamRTMPSettings();
    return !own->streamKey().isEmpty() || RtmpAddress::fromUrl(own->createRTMPUrlWithVideoDataRateValue(0));
}

bool HYCustomStreamingService::lacksStoredKey() const {
    return missingSecrets() && streamRTMPSettings->streamKey().isEmpty();
}

// Some servers want a name and a password besides the key.
bool HYCustomStreamingService::lacksStoredPassword() const {
    const auto own = streamRTMPSettings();
    const QUrl server = streamServerUrl(own->ingestServerUrlString);
    const bool hasName = !own->username().isEmpty() || !server.userName().isEmpty();
    return missingSecrets() && hasName && own->password().isEmpty() && server.password().isEmpty();
}

Trouble HYCustomStreamingService::missing() const {
    const auto own = streamRTMPSettings();
    if (own->ingestServerUrlString().isEmpty())
        return {.text = "Enter the server's address", .weight = Trouble::Weight::Note};
    const Error obstacle = missingSecrets;
    const bool isForeign = obstacle.is(SecretErrorDomain, SecretNotFound);
    if (isForeign && lacksStoredKey()) return {.text = "The stream key can't be read here: enter it again"};
    // Also beside a key that was typed meanwhile; but then nobody knows whether there ever was a password.
    if (obstacle && !isForeign && (lacksStoredKey() || lacksStoredPassword()))
        return {.text = QStringLiteral("The %1 is locked in the desktop's key ring")
                            .arg(lacksStoredKey() ? "stream key" : "password"),
                .remedy = "Unlock",
                .mend = [] { Secrets::shared().askToUnlock(); }};
    if (namesStream()) return {};
    return {.text = "Enter the stream key", .weight = Trouble::Weight::Note};
}

// Also for a server with a mistake in it, which has no host.
QList<Reach> HYCustomStreamingService::reaches() const {
    const QString server = streamRTMPSettings->ingestServerUrlString;
    if (server.isEmpty()) return {};
    const QString host = streamServerUrl(server).host();
    return {{QStringLiteral("Stream to"), QStringLiteral("%1 (%2)").arg(host, addressDigest())}};
}

QStringList HYCustomStreamingService::keyPathsAffecting(const QString& key) const {
    if (key == "readyForStreaming" || key == "missing")
        return {"streamRTMPSettings.ingestServerUrlString", "streamRTMPSettings.streamKey",
                "streamRTMPSettings.username", "streamRTMPSettings.password", "missingSecrets"};
    return HYStreamingService::keyPathsAffecting(key);
}

} // namespace vela
