#pragma once

#include "app/kinds/streaming/platforms/PlatformStreamingService.h"
#include "app/kinds/streaming/platforms/youtube/YouTubeStreamRequests.h"
#include "platform/threads/HostClock.h"

#include <QPointer>
#include <QWidget>

namespace vela {

// Streams to one of the broadcasts that are scheduled on a YouTube channel, and gives it a live stream if it has none.
// A broadcast stays open when the stream has ended, until the user ends it: what is completed can't be opened again.
class HYYouTubeStreamingService : public PlatformStreamingService {
public:
    using Broadcast = Ref<HYYouTubeLiveBroadcast>;
    explicit HYYouTubeStreamingService(Ref<NMAccount> account);

    ListProperty<Broadcast> broadcasts{this, "broadcasts"}; // the live ones first, then by their start
    Property<Broadcast> selectedBroadcast{this, "selectedBroadcast", nullptr,
                                          &HYYouTubeStreamingService::selectedBroadcastDidChange};
    Property<QString> preferredBroadcast{this, "preferredBroadcast"}; // the id of the user's choice, listed or not
    // Whether to ask after a stream if the broadcast is over.
    Property<bool> preferredBroadcastEndEventWithShowEnd{this, "preferredBroadcastEndEventWithShowEnd", true};
    static inline const QString usualDescription = QStringLiteral("#velaCast");
    Property<QString> videoTitle{this, "videoTitle"}, videoDescription{this, "videoDescription", usualDescription};
    Property<bool> receiveComments{this, "receiveComments"};

    // Replaces the objects of the list and of the selection. A failure changes nothing and shows nothing.
    void loadBroadcasts(bool restartOnAuthFail);
    // Whether the user has entered a title or a description here. Only older shows have them.
    bool hasOwnTexts() const;
    // What was set for the stream, else that of the broadcast.
    QString getBestVideoTitleWithDefault(const QString& other) const;
    QString getBestVideoDescriptionWithDefault(const QString& other) const;

    bool readyForStreaming() const override { return enabled() && selectedBroadcast(); }
    QStringList keyPathsAffecting(const QString& key) const override;
    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;
    void endOpenBroadcast() override;

protected:
    void setup() override;
    void prepare(bool isReconnect, Prepared done) override;
    void end(Ended done) override;

private:
    void takeBroadcasts(const QList<QVariantMap>& items);
    void didFailToLoadBroadcasts(const Error& error, bool restartOnAuthFail);
    void updateSelection();
    void selectedBroadcastDidChange();
    void updateOpenBroadcast();
    // From another show, output or computer.
    void askWhetherStreamedElsewhere(const Broadcast& broadcast, YouTubeStreamRequests::IsStreamed done);
    void lookForMissingChoice();
    void askWhetherItIsOver(const Broadcast& broadcast);
    void endBroadcast(const Broadcast& broadcast);
    void lookOnceReconnected();
    void lookWhetherItIsOver();
    void useBroadcast(const YouTubeStreamRequests::Found& found, Prepared done);
    bool isStreamTaken() const;
    void useBoundStream(Prepared done);
    void useNewStream(Prepared done);
    bool takeStream(const QVariantMap& stream);

    YouTubeStreamRequests requests_{*this};
    Broadcast started_; // from the start to the end, whatever is selected meanwhile
    QString streamID_;  // that it uses; empty until that is settled
    QString statusBeforeStart_;
    QString endedID_; // of the broadcast whose stream ended here last, and when that was
    Clock::time_point endedAt_;
    int reconnects_ = 0; // attempts; only the last one is followed
    QPointer<QWidget> question_;
};

} // namespace vela
