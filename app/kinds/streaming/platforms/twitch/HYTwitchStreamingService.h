#pragma once

#include "app/kinds/streaming/platforms/PlatformStreamingService.h"

namespace vela {

struct JsonAnswer;

class HYTwitchIngestServer : public Object {
public:
    explicit HYTwitchIngestServer(const QVariantMap& entry);
    const bool defaultServer;
    const QString name;
    const QString url; // has "{stream_key}" in it
};

// Streams to the channel of a Twitch account, through one of Twitch's ingest servers. There is no broadcast to end.
class HYTwitchStreamingService : public PlatformStreamingService {
public:
    explicit HYTwitchStreamingService(Ref<NMAccount> account);

    ListProperty<Ref<HYTwitchIngestServer>> ingestServers{this, "ingestServers"};
    Property<Ref<HYTwitchIngestServer>> selectedServer{this, "selectedServer", nullptr,
                                                       &HYTwitchStreamingService::selectedServerDidChange};
    // Twitch gets it with each start, and what is typed on air at once. While it is empty the channel keeps its own.
    Property<QString> channelTitle{this, "channelTitle", {}, &HYTwitchStreamingService::channelTitleDidChange};
    // A failure changes nothing.
    void reloadServers() {
        loadServers(false, [] {});
    }

    bool readyForStreaming() const override { return enabled(); }
    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;

protected:
    void setup() override;
    // The key and the servers are asked for apart: the line may come back between both.
    bool lacksAnswer() const override {
        return (loadedStreamKey_.isEmpty() && isKeyAwaited_) || (!selectedServer() && isSilent());
    }
    void prepare(bool isReconnect, Prepared done) override;
    void end(Ended done) override;

private:
    // A GET, or a PATCH with the body. For what the user wants, a token that is refused is renewed first, once. A
    // change of the account, which sets off the rest, must not lead to another one.
    void request(const QString& role, const QString& path, bool isWanted,
                 std::function<void(const JsonAnswer&)> handler, const QByteArray& body = {});
    void twitchTokenDidChange();
    void loadBroadcaster(bool isWanted, Block done);
    void loadStreamKey(bool isWanted, Block done);
    void takeStreamKey(const JsonAnswer& answer, bool isWanted);
    void tell(const QString& what, const Refusal& refusal, bool isWanted);
    void loadServers(bool isWanted, Block done);
    void takeServers(const QList<QVariantMap>& entries);
    void selectPreferredServer();
    void selectedServerDidChange();
    void channelTitleDidChange();
    void sendChannelTitle();
    bool loadPreparedStreamSettings();

    Property<QString> preferredServerName{this, "preferredServerName"};
    QString loadedStreamKey_, loadedBroadcasterID_, loadedChannelURL_;
    bool isKeyAwaited_ = false; // Twitch did not answer when it was asked last
};

} // namespace vela
