#include "app/kinds/streaming/platforms/youtube/HYYoutubeLiveBroadcastHandler.h"

#include "platform/threads/Log.h"

namespace vela {

auto HYYoutubeLiveBroadcastHandler::handleSelection(const Broadcast& onAir, const QList<Broadcast>& fetched,
                                                    const QString& id) -> Broadcast {
    const auto found = std::ranges::find_if(fetched, [&](const Broadcast& each) { return each->id == id; });
    if (id.isNull() || found == fetched.end()) {
        velaLog(LogStreaming, 3,
                QStringLiteral("handleSelection - ") +
                    (fetched.isEmpty() ? "No broadcasts available." : "Nothing to select."));
        return nullptr;
    }
    if (onAir && onAir->id == id) (*found)->updateStatus(onAir->status);
    return *found;
}

} // namespace vela
