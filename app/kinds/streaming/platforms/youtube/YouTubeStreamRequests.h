#pragma once

#include "app/kinds/streaming/platforms/youtube/HYYoutubeLiveBroadcastHandler.h"

namespace vela {

class HYYouTubeStreamingService;
struct JsonAnswer;

// What a stream's start and end ask of YouTube. A request that meets a 401 renews the token and is repeated, once.
// Failures are told through the service. Each completion runs once, on the main queue, while the service lives.
class YouTubeStreamRequests {
public:
    using Broadcast = Ref<HYYouTubeLiveBroadcast>;
    using StreamCompletion = std::function<void(const QVariantMap& stream)>; // empty when there is none

    explicit YouTubeStreamRequests(HYYouTubeStreamingService& service) : service_(service) {}

    // What YouTube says of a broadcast now. None without an answer, of which nobody is told.
    using Found = std::optional<QVariantMap>; // empty when there is no such broadcast
    void findBroadcast(const QString& broadcastID, std::function<void(const Found&)> done);
    static bool isOver(const Found& found);
    // While YouTube does not tell, a stream that is known is taken as it was.
    void loadLiveStreamWithID(const QString& streamID, StreamCompletion done);
    // The stream as YouTube has told of it last; empty when that was another one.
    QVariantMap knownStreamWithID(const QString& streamID) const;
    void createLiveStreamForBroadcast(const Broadcast& broadcast, StreamCompletion done);
    void bindStreamWithID(const QString& streamID, const Broadcast& broadcast, std::function<void(bool)> done);
    // Writes title and description to the broadcast, if the user has entered one of them here.
    void updateStreamForBroadcast(const Broadcast& broadcast);
    // Whether a stream arrives there, from whatever computer. None without an answer, of which nobody is told.
    using IsStreamed = std::function<void(std::optional<bool>)>;
    void askWhetherStreamed(const Broadcast& broadcast, IsStreamed done);
    void completeBroadcast(const Broadcast& broadcast, std::function<void(const Error&)> done);

    // As YouTube names the sizes, after the narrow side: an upright picture has that of the same one on its side.
    static QString resolutionFor(QSize size);

private:
    using Handler = std::function<void(const JsonAnswer&)>;
    void send(const QByteArray& method, const QString& path, const QVariantMap& body, Handler handler,
              bool restartIfAuthFails = true);
    // False for a request that has neither been refused nor remained without answer.
    bool tellIfFailed(const JsonAnswer& answer, const QString& doing, const QString& what);
    QVariantMap contentDelivery() const;

    HYYouTubeStreamingService& service_;
    QVariantMap lastStream_; // with its key
};

} // namespace vela
