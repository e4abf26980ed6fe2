#pragma once

#include "app/kinds/streaming/platforms/PlatformStreamingService.h"
#include "libs/social/boxcast/NMBoxCastRecords.h"

namespace vela {

// Streams to one of the broadcasts that are scheduled at BoxCast. It neither creates nor ends one.
class HYBoxCastStreamingService : public PlatformStreamingService {
public:
    using Broadcast = Ref<NMBoxCastBroadcast>;
    using Completion = std::function<void(bool hasSucceeded, const Error& error)>;
    explicit HYBoxCastStreamingService(Ref<NMAccount> account);

    ListProperty<Broadcast> broadcasts{this, "broadcasts"};
    ListProperty<Ref<NMBoxCastChannel>> channels{this, "channels"};
    ListProperty<Broadcast> channelBroadcasts{this, "channelBroadcasts"}; // channel after channel
    Property<Broadcast> selectedBroadcast{this, "selectedBroadcast", nullptr,
                                          &HYBoxCastStreamingService::selectedBroadcastDidChange};
    // The ids of the choice. Only what has both is selected after a reload.
    Property<QString> preferredBroadcast{this, "preferredBroadcast"}, preferredChannel{this, "preferredChannel"};

    // Loads channels and broadcasts. A list that can't be had stays as it is. Completes on the main thread.
    void reloadBroadcastData(Completion done);

    bool readyForStreaming() const override { return enabled() && selectedBroadcast(); }
    QStringList keyPathsAffecting(const QString& key) const override;
    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;

protected:
    void setup() override;
    void prepare(bool isReconnect, Prepared done) override;
    void end(Ended done) override;

private:
    void updateBroadcastList(Completion done);
    void updateChannelList(Completion done);
    void findStoredChoice();
    void selectPreferredBroadcast();
    void selectedBroadcastDidChange();

    bool isFindingChoice_ = false;
};

} // namespace vela
