#include "network/HYRTSPSource.h"

#include "controls/images/NumberedImages.h"
#include "media/live/LiveStream.h"
#include "network/HYURLContainerManager.h"
#include "sources/SourceKind.h"

namespace vela {

static const bool added = addSourceKind<HYRTSPSource>("HYRTSPSource", "com.nemba.velaCast.sources.rtspSource");

const Fields HYRTSPSource::fields{{.key = "rtspURL", .name = "URL"}};

void HYRTSPSource::setup() {
    NetworkSource::setup();
    nameFallback = QStringLiteral("IP Camera");
    setNumberedIcons(HYImageSRTType);
}

QString HYRTSPSource::admitURL(QString url) {
    const QString bare = HYURLContainerManager::shared().takeCredentials(url);
    if (bare != url && bare == rtspURL()) Queue::main().async([self = refOf(this)] { self->restart(); });
    return bare;
}

QString HYRTSPSource::summaryLine() const {
    return HYURLContainerManager::masked(rtspURL);
}

Result<NetworkSource::Attempt> HYRTSPSource::attempt() const {
    const QString url = rtspURL().trimmed();
    if (!url.startsWith("rtsp://") && !url.startsWith("rtsps://"))
        return Error::describing(QStringLiteral("com.nemba.velacast.rtsp"), 1, "The URL must begin with rtsp://.");
    return Attempt([url](Run& run) {
        run.tell("Calling " + url);
        return run.play({.rtspAddress = HYURLContainerManager::withCredentials(url)});
    });
}

} // namespace vela
