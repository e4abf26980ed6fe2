#pragma once

#include "app/kinds/streaming/platforms/PlatformStreamingService.h"
#include "libs/social/screen9/NMScreen9Records.h"

namespace vela {

// Streams to one of the live channels of a Quickchannel account. There is nothing to end.
class HYScreen9StreamingService : public PlatformStreamingService {
public:
    explicit HYScreen9StreamingService(Ref<NMAccount> account);

    ListProperty<Ref<NMScreen9LiveChannel>> liveChannels{this, "liveChannels"};
    Property<Ref<NMScreen9LiveChannel>> selectedLiveChannel{this, "selectedLiveChannel", nullptr,
                                                            &HYScreen9StreamingService::selectedLiveChannelDidChange};
    Property<QString> preferredChannel{this, "preferredChannel"}; // the id of the choice
    // A list that can't be had stays as it is, and an empty one is no success. Completes on the main thread.
    void reloadBroadcastData(std::function<void(bool hasSucceeded, const Error& error)> done);

    bool readyForStreaming() const override { return enabled() && selectedLiveChannel(); }
    QStringList keyPathsAffecting(const QString& key) const override;
    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;

protected:
    void setup() override;
    void prepare(bool isReconnect, Prepared done) override;

private:
    QString accountId() const;
    void accountDidChange();
    void findStoredChoice();
    void selectPreferredChannel();
    void selectedLiveChannelDidChange();

    QString listedAccount_; // whose channels are known
};

} // namespace vela
