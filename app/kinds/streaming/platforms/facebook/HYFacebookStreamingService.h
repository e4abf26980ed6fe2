#pragma once

#include "app/kinds/streaming/platforms/PlatformStreamingService.h"
#include "app/kinds/streaming/platforms/facebook/HYFacebookStreamDestination.h"
#include "libs/accounts/services/FacebookLogin.h"
#include "platform/threads/HostClock.h"

namespace vela {

class HYFacebookStreamingAPIClient;

// Posted by the service on the main thread. The first when the stream has run for ten seconds, the second when its live
// video has been created: both with the video's identifier. The last when the request to end it has been answered.
inline const QString HYFacebookStreamingServiceStreamingDidChangeNotification =
    QStringLiteral("HYFacebookStreamingServiceStreamingDidChangeNotification");
inline const QString HYFacebookStreamingServiceLiveVideoIDDidChange =
    QStringLiteral("HYFacebookStreamingServiceLiveVideoIDDidChange");
inline const QString HYFacebookStreamingServiceDidEnd = QStringLiteral("HYFacebookStreamingServiceDidEnd");
inline const QString HYFacebookStreamingServiceLiveVideoID = QStringLiteral("postID"); // the key in the user info

// Creates a live video on a timeline, a group, an event or a page for each stream, and ends it afterwards.
class HYFacebookStreamingService : public PlatformStreamingService {
public:
    using Destination = Ref<HYFacebookStreamDestination>;
    enum Privacy { DefaultPrivacy, Friends, Public }; // the default: only the user on the own timeline, else everybody
    explicit HYFacebookStreamingService(Ref<NMAccount> account);
    void cleanup() override;

    ListProperty<Ref<HYFacebookStreamDestinationGroup>> streamDestinationGroups{this, "streamDestinationGroups"};
    Property<Destination> destination{this, "destination", nullptr, &HYFacebookStreamingService::destinationDidChange};
    // Of the destination that was last chosen, also while the list lacks it.
    Property<QString> preferredDestinationIdentifier{this, "preferredDestinationIdentifier"},
        preferredDestinationGroupIdentifier{this, "preferredDestinationGroupIdentifier"};
    Property<QString> videoTitle{this, "videoTitle"}, videoDescription{this, "videoDescription", "#velaCast"};
    Property<int> privacy{this, "privacy", DefaultPrivacy};
    Property<bool> ambientStream{this, "ambientStream"}, isSpherical{this, "isSpherical"};
    void reloadStreamDestinations();

    Property<QString> fbLiveVideoIdentifier{this, "fbLiveVideoIdentifier"}; // stays after the end
    Property<int> viewCount{this, "viewCount"};
    Property<double> streamTimeLeft{this, "streamTimeLeft"}; // seconds; negative while it is not known

    bool readyForStreaming() const override { return enabled() && destination(); }
    QStringList keyPathsAffecting(const QString& key) const override;
    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;

protected:
    void setup() override;
    void prepare(bool isReconnect, Prepared done) override;
    void pause() override;
    void end(Ended done) override;

private:
    HYFacebookStreamingAPIClient client();
    void facebookTokenDidChange();
    void selectPreferredDestination();
    void destinationDidChange();
    void streamingDidChange();
    void checkLiveVideo(Prepared done);
    void createNewLiveVideo(Prepared done);
    void useLiveVideo(const QString& identifier, const QString& ingestURL, const QString& publicURL);
    void followLiveVideo();
    void forgetLiveVideo();
    void setFbLiveVideoIdentifier(const QString& identifier);
    void liveVideoTimerDidFire();

    // From a start to its end, whatever is selected or listed meanwhile. The group has the token of a page.
    Destination started_;
    Ref<HYFacebookStreamDestinationGroup> startedGroup_;
    FacebookLogin login_; // the last that had a token
    bool isLiveVideoOpen_ = false;
    bool hasAccountChanged_ = false; // while it was started
    bool timeLeftRequested_ = false; // and has not come
    Clock::time_point nextCheck_;    // of the video, while one connection after the other fails
    std::atomic<bool> hasReceivedSettings_ = false;
    int reloads_ = 0; // only the latest counts
    Timer liveVideoTimer_;
    Token announcing_, signingIn_;
};

} // namespace vela
