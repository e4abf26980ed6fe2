#include "app/kinds/streaming/services/HYCustomStreamingService.h"

namespace vela {

QStringList HYCustomStreamingService::keyPathsAffecting(const QString& key) const {
    if (key == "readyForStreaming") return {"streamRTMPSettings.ingestServerUrlString"};
    return HYStreamingService::keyPathsAffecting(key);
}

} // namespace vela
