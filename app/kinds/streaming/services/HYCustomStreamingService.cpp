#include "app/kinds/streaming/services/HYCustomStreamingService.h"

#include "libs/mediawriters/rtmp/RtmpAddress.h"
#include "platform/data/Secrets.h"

namespace vela {

bool HYCustomStreamingService::readyForStreaming() const {
    return !streamRTMPSettings->ingestServerUrlString().isEmpty() && !lacksStoredKey();
}

bool HYCustomStreamingService::lacksStoredKey() const {
    return missingSecrets() && streamRTMPSettings->streamKey().isEmpty();
}

Trouble HYCustomStreamingService::missing() const {
    const auto own = streamRTMPSettings();
    if (own->ingestServerUrlString().isEmpty())
        return {.text = "Enter the server's address", .weight = Trouble::Weight::Note};
    if (lacksStoredKey() && missingSecrets().is(SecretErrorDomain, SecretNotFound))
        return {.text = "The stream key can't be read here: enter it again"};
    if (lacksStoredKey())
        return {.text = "The stream key is locked in the desktop's key ring", .remedy = "Unlock", .mend = [] {
                    Secrets::shared().askToUnlock();
                }};
    if (!own->streamKey().isEmpty() || RtmpAddress::fromUrl(own->createRTMPUrlWithVideoDataRateValue(0))) return {};
    return {.text = "Enter the stream key"};
}

QStringList HYCustomStreamingService::keyPathsAffecting(const QString& key) const {
    if (key == "readyForStreaming" || key == "missing")
        return {"streamRTMPSettings.ingestServerUrlString", "streamRTMPSettings.streamKey", "missingSecrets"};
    return HYStreamingService::keyPathsAffecting(key);
}

} // namespace vela
