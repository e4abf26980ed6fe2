#include "app/kinds/streaming/services/HYCustomStreamingService.h"

#include "platform/data/Secrets.h"

namespace vela {

bool HYCustomStreamingService::readyForStreaming() const {
    return !streamRTMPSettings->ingestServerUrlString().isEmpty() && reasonNotReady().isEmpty();
}

QString HYCustomStreamingService::reasonNotReady() const {
    const Error missing = missingSecrets;
    if (!missing || !streamRTMPSettings->streamKey().isEmpty()) return {};
    return missing.is(SecretErrorDomain, SecretNotFound) ? "The stream key can't be read here: enter it again"
                                                         : "The stream key is locked in the desktop's key ring";
}

QStringList HYCustomStreamingService::keyPathsAffecting(const QString& key) const {
    if (key == "readyForStreaming")
        return {"streamRTMPSettings.ingestServerUrlString", "streamRTMPSettings.streamKey", "missingSecrets"};
    return HYStreamingService::keyPathsAffecting(key);
}

} // namespace vela
