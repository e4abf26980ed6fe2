#pragma once

#include "libs/social/youtube/NMYoutubeLiveBroadcast.h"

namespace vela {

class HYYouTubeLiveBroadcast : public NMYoutubeLiveBroadcast {
public:
    using NMYoutubeLiveBroadcast::NMYoutubeLiveBroadcast;
};

// Decides which broadcast of a new list is selected. None is picked for being the only, the first or the live one.
class HYYoutubeLiveBroadcastHandler {
public:
    using Broadcast = Ref<HYYouTubeLiveBroadcast>;

    // The one of that id. If it is the one on air, that is known here before YouTube tells.
    static Broadcast handleSelection(const Broadcast& onAir, const QList<Broadcast>& fetched, const QString& id);
};

} // namespace vela
