#include "app/kinds/streaming/services/HYCustomStreamingService.h"

namespace vela {

void HYCustomStreamingService::hasBeenSelected() {
    isSelected_ = true;
    savePasswordToKeychain();
}

void HYCustomStreamingService::hasBeenDeselected() {
    isSelected_ = false;
    deletePasswordFromKeychain();
}

QStringList HYCustomStreamingService::keyPathsAffecting(const QString& key) const {
    if (key == "readyForStreaming") return {"streamRTMPSettings.ingestServerUrlString"};
    return HYStreamingService::keyPathsAffecting(key);
}

void HYCustomStreamingService::readSecrets() {
    HYStreamingService::readSecrets();
    streamRTMPSettings->password = secrets_.read(StreamSecrets::password, uuidString);
}

void HYCustomStreamingService::keepSecrets() {
    HYStreamingService::keepSecrets();
    if (isSelected_) savePasswordToKeychain();
}

} // namespace vela
