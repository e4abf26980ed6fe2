#include "libs/social/periscope/NMPeriscopeBroadcast.h"

#include "libs/social/SocialReading.h"

namespace vela {

NMPeriscopeBroadcast::NMPeriscopeBroadcast(QString id, QString name, QString state, const QString& shareUrl,
                                           const QString& rtmpUrl, QString streamKey)
    : id(std::move(id)),
      streamKey(std::move(streamKey)),
      name(std::move(name)),
      state(std::move(state)),
      rtmpURL(urlOf(rtmpUrl)),
      broadcastServerURL(urlOf(shareUrl)) {}

Ref<NMPeriscopeBroadcast> NMPeriscopeBroadcast::parse(const QVariant& json) {
    const QVariantMap broadcast = memberAt(json, {"broadcast"}).toMap();
    const QVariant encoder = memberAt(json, {"encoder"});
    const bool isAllText =
        std::ranges::none_of(broadcast, [](const QVariant& value) { return textOf(value).isNull(); });
    if (!isAllText || !hasTexts(broadcast, {"id", "state", "title"}) || !hasTexts(json, {"share_url"}) ||
        !hasTexts(encoder, {"stream_key", "rtmp_url"}))
        return nullptr;
    return make<NMPeriscopeBroadcast>(textAt(broadcast, {"id"}), textAt(broadcast, {"title"}),
                                      textAt(broadcast, {"state"}), textAt(json, {"share_url"}),
                                      textAt(encoder, {"rtmp_url"}), textAt(encoder, {"stream_key"}));
}

} // namespace vela
