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

    // The one of the preferred id if there is such an id, else the one that was selected, whose status it takes over.
    static Broadcast handleSelection(const Broadcast& selected, const QList<Broadcast>& fetched,
                                     const QString& preferredBroadcastId);
};

} // namespace vela
