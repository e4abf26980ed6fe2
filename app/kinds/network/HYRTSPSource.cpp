#include "app/kinds/network/HYRTSPSource.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/sources/SourceKind.h"
#include "platform/media/live/LiveStream.h"
#include "platform/net/TlsTunnel.h"
#include "platform/object/Try.h"

#include <QUrl>

namespace vela {

static constexpr int securePort = 322; // unless the URL names one

static const bool added = addSourceKind<HYRTSPSource>("HYRTSPSource", "com.nemba.velaCast.sources.rtspSource");

const Fields HYRTSPSource::fields{{.key = "rtspURL", .name = "URL"},
                                  {.key = "keepActive", .name = "Keep Active", .storedKey = "KeepActive"}};

void HYRTSPSource::setup() {
    AddressedSource::setup();
    nameFallback = QStringLiteral("IP Camera");
    setNumberedIcons(HYImageSRTType);
}

QString HYRTSPSource::summaryLine() const {
    return AddressSecrets::masked(rtspURL);
}

Reach HYRTSPSource::reach() const {
    return {QStringLiteral("Connect to the camera"), rtspURL().trimmed()};
}

Result<NetworkSource::Attempt> HYRTSPSource::attempt() const {
    const QString url = rtspURL().trimmed();
    if (!url.startsWith("rtsp://") && !url.startsWith("rtsps://"))
        return Error::describing(QStringLiteral("com.nemba.velacast.rtsp"), 1, "The URL must begin with rtsp://.");
    TRY(const auto whole, granted(addressWithSecrets().trimmed()));
    return Attempt([url, whole](Run& run) -> Result<void> {
        run.tell("Calling " + url);
        if (url.startsWith("rtsp://")) return run.play({.rtspAddress = whole});
        // The library that plays it would not check the camera's certificate.
        const QUrl address(*whole);
        const auto server = whole.as([&](const QString&) { return address.host(); });
        const auto tunnel = TlsTunnel::open(server, address.port(securePort), [&run] { return run.isStopped(); });
        if (!tunnel) return tunnel.error();
        return run.play({.rtspAddress = whole.as([&](const QString&) {
            QUrl nearby = address;
            nearby.setScheme("rtsp");
            nearby.setHost("127.0.0.1");
            nearby.setPort((*tunnel)->port());
            return nearby.toString(QUrl::FullyEncoded);
        })});
    });
}

} // namespace vela
