#pragma once

#include "app/kinds/streaming/platforms/PlatformStreamingService.h"
#include "libs/social/periscope/NMPeriscopeBroadcast.h"

namespace vela {

// Creates and publishes a broadcast at Periscope for each stream, and stops it afterwards. Title, language and options
// are those of one stream: they return to their defaults when it has been stopped.
class HYPeriscopeStreamingService : public PlatformStreamingService {
public:
    explicit HYPeriscopeStreamingService(Ref<NMAccount> account);

    Property<Ref<NMPeriscopeBroadcast>> broadcast{this, "broadcast"}; // until it has been stopped
    Property<QString> title{this, "title"}, locale{this, "locale"};
    Property<bool> shouldStarBeTweeted{this, "shouldStarBeTweeted", true}, is360{this, "is360"},
        isLowLatency{this, "isLowLatency"}, enableSuperHearts{this, "enableSuperHearts"};

    bool readyForStreaming() const override { return enabled(); }
    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;

protected:
    void prepare(bool isReconnect, Prepared done) override;
    void end(Ended done) override;

private:
    using Completion = std::function<void(bool hasSucceeded, const Error& error)>;
    void startBroadcast(Completion done);
    void createBroadcast(const QString& region, Completion done);
    void publishBroadcast(Completion done);
    void resetBroadcastSettings();
    void tell(const Error& error);
};

} // namespace vela
