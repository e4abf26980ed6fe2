#pragma once

#include "app/kinds/streaming/platforms/PlatformStreamingService.h"
#include "libs/social/screen9/NMScreen9Records.h"

namespace vela {

// Streams to one of the live channels of a Quickchannel account. The choice is not saved, and there is nothing to end.
class HYScreen9StreamingService : public PlatformStreamingService {
public:
    explicit HYScreen9StreamingService(Ref<NMAccount> account);

    ListProperty<Ref<NMScreen9LiveChannel>> liveChannels{this, "liveChannels"};
    Property<Ref<NMScreen9LiveChannel>> selectedLiveChannel{this, "selectedLiveChannel"};
    // Leaves the selection alone. An empty list is no success. Completes on the main thread.
    void reloadBroadcastData(std::function<void(bool hasSucceeded, const Error& error)> done);

    bool readyForStreaming() const override { return enabled() && selectedLiveChannel(); }
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void prepare(bool isReconnect, Prepared done) override;
};

} // namespace vela
