#include "app/kinds/streaming/platforms/youtube/HYYoutubeLiveBroadcastHandler.h"

#include "platform/threads/Log.h"

namespace vela {

auto HYYoutubeLiveBroadcastHandler::handleSelection(const Broadcast& selected, const QList<Broadcast>& fetched,
                                                    const QString& preferredBroadcastId) -> Broadcast {
    const QString id = !preferredBroadcastId.isNull() ? preferredBroadcastId : selected ? selected->id : QString();
    const auto found = std::ranges::find_if(fetched, [&](const Broadcast& each) { return each->id == id; });
    if (id.isNull() || found == fetched.end()) {
        velaLog(LogStreaming, 3,
                QStringLiteral("handleSelection - ") +
                    (fetched.isEmpty() ? "No broadcasts available." : "Nothing to select."));
        return nullptr;
    }
    if (preferredBroadcastId.isNull()) (*found)->updateStatus(selected->status);
    return *found;
}

} // namespace vela
