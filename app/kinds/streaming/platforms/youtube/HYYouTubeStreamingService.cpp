#include "app/kinds/streaming/platforms/youtube/HYYouTubeStreamingService.h"

#include "app/core/outputs/HYOutputDestinationError.h"
#include "app/kinds/streaming/services/HYStreamingServicesManager.h"
#include "libs/accounts/kinds/NMYoutubeAccount.h"
#include "libs/accounts/services/NMNetworkService.h"
#include "libs/accounts/web/Printable.h"
#include "libs/accounts/web/WebServices.h"
#include "libs/social/SocialReading.h"
#include "libs/social/youtube/NMYouTubeClient.h"
#include "platform/data/Values.h"
#include "platform/object/WeakList.h"
#include "platform/ui/Alert.h"

namespace vela {

static const bool added = addStreamingServiceKind<HYYouTubeStreamingService>(NMYoutubeAccount::provider);

static constexpr Seconds afterglow(60);     // in which YouTube may still call a stream active that has ended
static constexpr Seconds autoStopped(90);   // after a stream, when its broadcast has ended if it does so by itself
static constexpr Seconds startPatience(10); // with each question whose answer can be done without

// Those of all open shows.
static WeakList<HYYouTubeStreamingService>& allServices() {
    static auto& all = *new WeakList<HYYouTubeStreamingService>;
    return all;
}

HYYouTubeStreamingService::HYYouTubeStreamingService(Ref<NMAccount> account)
    : PlatformStreamingService(std::move(account), {"YouTube", "Y", "youtube"}) {}

void HYYouTubeStreamingService::setup() {
    PlatformStreamingService::setup();
    allServices().add(refOf(this));
    followAccount([this] {
        if (!accessToken().isEmpty()) loadBroadcasts(false);
    });
}

QStringList HYYouTubeStreamingService::keyPathsAffecting(const QString& key) const {
    if (key == "readyForStreaming") return {"selectedBroadcast"};
    return PlatformStreamingService::keyPathsAffecting(key);
}

bool HYYouTubeStreamingService::hasOwnTexts() const {
    return !videoTitle().isEmpty() || (!videoDescription().isEmpty() && videoDescription() != usualDescription);
}

// A show that was saved without a title has an empty one, which YouTube refuses.
QString HYYouTubeStreamingService::getBestVideoTitleWithDefault(const QString& other) const {
    return !videoTitle().isEmpty() ? videoTitle() : !other.isEmpty() ? other : "velaCast Livestream";
}

// Ours must not take the place of what the user has written at YouTube.
QString HYYouTubeStreamingService::getBestVideoDescriptionWithDefault(const QString& other) const {
    const QString own = videoDescription;
    return !own.isEmpty() && own != usualDescription ? own : !other.isEmpty() ? other : usualDescription;
}

void HYYouTubeStreamingService::loadBroadcasts(bool restartOnAuthFail) {
    const auto youtubeAccount = std::dynamic_pointer_cast<NMYoutubeAccount>(account);
    if (!youtubeAccount || accessToken().isEmpty())
        return log("Error: Loading broadcast failed because the preparation requirements were not met.");
    NMYouTubeClient::shared().fetchLiveBroadcastsAdvanced(
        accessToken(), youtubeAccount->quotaUser(),
        whenAnswered([=, this](const std::optional<QVariantMap>& answer, const Error& error) {
            if (error) return didFailToLoadBroadcasts(error, restartOnAuthFail);
            if (!answer) return log("Error: Missing dictionary response without an error.");
            const auto items = objectsOf(answer->value("items"));
            items ? takeBroadcasts(*items) : log("Error: Missing items dictionary inside the response dictionary.");
        }));
}

void HYYouTubeStreamingService::didFailToLoadBroadcasts(const Error& error, bool restartOnAuthFail) {
    if (restartOnAuthFail && isExpiredTokenError(error))
        return account->networkService()->requestAccountAccessTokenRenewal(whenAnswered([this, error](bool isRenewed) {
            isRenewed ? loadBroadcasts(false) : didFailToLoadBroadcasts(error, false);
        }));
    const bool isUnrenewed = isExpiredTokenError(error) && account->contact() == NMAccount::Contact::Silent;
    didLook(error, isUnrenewed || isOutage(error), [this] { loadBroadcasts(true); });
    noteRefusal("the list of your broadcasts", error);
    report(error);
    log("Error: " + error.localizedDescription());
}

void HYYouTubeStreamingService::takeBroadcasts(const QList<QVariantMap>& items) {
    QList<Broadcast> valid;
    for (const QVariantMap& item : items)
        if (const auto broadcast = NMYoutubeLiveBroadcast::parse<HYYouTubeLiveBroadcast>(item);
            broadcast && broadcast->isValid())
            valid.append(broadcast);
    std::ranges::stable_sort(valid, {}, [](const Broadcast& each) {
        return std::pair(each->status() != u"live", each->scheduledStartTime);
    });
    broadcasts = valid;
    updateSelection();
    didLook({}, false, [this] { loadBroadcasts(false); });
    lookForMissingChoice();
    const auto isStreamed = [this](const Broadcast& each) { return each->id == started_->id; };
    if (streaming() && started_ && std::ranges::none_of(valid, isStreamed)) lookWhetherItIsOver();
    QStringList listed;
    for (const Broadcast& each : std::as_const(valid)) listed.append(each->description());
    logProgress("Loaded broadcast = [" + listed.join(", ") + ']');
}

// What has ended is listed no more, and nothing brings it back.
void HYYouTubeStreamingService::lookForMissingChoice() {
    const QString id = preferredBroadcast;
    if (selectedBroadcast() || id.isEmpty()) return;
    requests_.findBroadcast(id, [this, id](const YouTubeStreamRequests::Found& found) {
        if (!selectedBroadcast() && id == preferredBroadcast() && YouTubeStreamRequests::isOver(found))
            giveUpLooking("It is not open at YouTube any more");
    });
}

void HYYouTubeStreamingService::updateSelection() {
    selectedBroadcast = HYYoutubeLiveBroadcastHandler::handleSelection(started_, broadcasts, preferredBroadcast);
}

// What was found for the choice changes nothing about it.
void HYYouTubeStreamingService::selectedBroadcastDidChange() {
    updateOpenBroadcast();
    const auto broadcast = selectedBroadcast();
    if (!broadcast) return;
    if (started_ && started_->id == broadcast->id) started_ = broadcast;
    if (broadcast->id == preferredBroadcast()) return;
    preferredBroadcast = broadcast->id;
    rememberChoice(broadcast->title, broadcast->id);
}

void HYYouTubeStreamingService::updateOpenBroadcast() {
    const auto broadcast = selectedBroadcast();
    const bool isLive = broadcast && !started_ && broadcast->status() == u"live" && !broadcast->endsWithStream;
    if (!isLive || openBroadcast() != broadcast->title) openBroadcast = QString();
    if (!isLive) return;
    askWhetherStreamedElsewhere(broadcast, [this, broadcast](std::optional<bool> isStreamed) {
        if (!started_ && selectedBroadcast() == broadcast)
            openBroadcast = isStreamed == false ? broadcast->title : QString();
    });
}

void HYYouTubeStreamingService::askWhetherStreamedElsewhere(const Broadcast& broadcast,
                                                            YouTubeStreamRequests::IsStreamed done) {
    const auto isOurs = [&](const auto& each) {
        return each.get() != this && each->started_ && each->started_->id == broadcast->id;
    };
    if (std::ranges::any_of(allServices().all(), isOurs)) return done(true);
    if (broadcast->id == endedID_ && Clock::now() - endedAt_ < afterglow) return done(false);
    requests_.askWhetherStreamed(broadcast, done);
}

void HYYouTubeStreamingService::prepare(bool isReconnect, Prepared done) {
    if (isReconnect) {
        lookOnceReconnected();
        return done(true);
    }
    started_ = selectedBroadcast();
    streamID_ = QString();
    if (!started_) return done(false);
    openBroadcast = QString();
    statusBeforeStart_ = started_->status();
    // Since the list was loaded it may have ended, or got another title. Without an answer it is taken as it was.
    using Found = YouTubeStreamRequests::Found;
    const auto found = whenAnsweredWithin(
        startPatience, [=, this](const Found& found) { useBroadcast(found, done); }, Found());
    requests_.findBroadcast(started_->id, found);
}

// An attempt is made each second, and requests at that rate would use up the day's quota. So only the last one leads to
// a look: many broadcasts end about a minute after their stream has gone, and YouTube shows nobody what comes then.
void HYYouTubeStreamingService::lookOnceReconnected() {
    Queue::main().after(firstPause * 4, [weak = weakOf(this), attempt = ++reconnects_] {
        const auto self = weak.lock();
        if (self && self->reconnects_ == attempt && self->started_) self->lookWhetherItIsOver();
    });
}

// YouTube goes on taking the stream of a broadcast that has ended.
void HYYouTubeStreamingService::lookWhetherItIsOver() {
    const auto tell = [this, broadcast = started_](const YouTubeStreamRequests::Found& found) {
        if (!started_ || started_->id != broadcast->id || !YouTubeStreamRequests::isOver(found)) return;
        const QString over = QStringLiteral("“%1” has ended at YouTube").arg(broadcast->title);
        log(over);
        showAlertWith(over, "Nobody sees the stream there any more. Stop it, choose another broadcast in the settings "
                            "of the output, and start again.");
    };
    requests_.findBroadcast(started_->id, tell);
}

void HYYouTubeStreamingService::useBroadcast(const YouTubeStreamRequests::Found& found, Prepared done) {
    if (found && started_->update(*found)) statusBeforeStart_ = started_->status();
    if (YouTubeStreamRequests::isOver(found)) {
        const QString over = QStringLiteral("“%1” is not open at YouTube any more").arg(started_->title);
        log(over);
        report(Error::describing(HYOutputDestinationError::domain, HYOutputDestinationError::NoURL, over));
        if (mayAlert()) showAlertWith(over, "Choose another broadcast in the settings of the output.");
        return done(false);
    }
    if (!started_->isPublic) publicURLHasBeenSubmitted = true; // the maker lists what he is told
    streamRTMPSettings->broadcastServerUrlString =
        WebServices::shared().address(NMYoutubeAccount::provider, "web", "/watch?v=" + percentEncoded(started_->id));
    streamID_ = isStreamTaken() ? QString() : started_->boundStreamID;
    streamID_.isEmpty() ? useNewStream(done) : useBoundStream(done);
}

// YouTube gives all broadcasts of a channel one stream, unless the user makes others. Of several at once only the first
// can have it.
bool HYYouTubeStreamingService::isStreamTaken() const {
    return std::ranges::any_of(allServices().all(), [this](const auto& each) {
        const Broadcast& other = each->started_;
        return other && other->id != started_->id && each->streamID_ == started_->boundStreamID;
    });
}

bool HYYouTubeStreamingService::takeStream(const QVariantMap& stream) {
    const QVariant ingestion = memberAt(stream, {"cdn", "ingestionInfo"});
    const QString address = textAt(ingestion, {"ingestionAddress"}), key = textAt(ingestion, {"streamName"});
    if (address.isEmpty() || key.isEmpty()) return false;
    const QString secure = textAt(ingestion, {"rtmpsIngestionAddress"}); // another host, with its own certificate
    streamRTMPSettings->ingestServerUrlString = ensureRTMPS(secure.isEmpty() ? address : secure);
    streamRTMPSettings->streamKey = key;
    return true;
}

void HYYouTubeStreamingService::useBoundStream(Prepared done) {
    const auto use = [=, this](const QVariantMap& stream) {
        if (!takeStream(stream)) {
            log("Error fetching availabile live streams");
            if (mayAlert())
                showAlertWith("The Youtube streaming service failed to load the livestream id. There was no stream "
                              "data fetched for stream settings.");
            return done(false);
        }
        logProgress("Availabile live stream fetched.");
        logProgress("Server response stream dict = " + printable(stream));
        started_->start();
        requests_.updateStreamForBroadcast(started_);
        done(true);
    };
    const QString id = started_->boundStreamID;
    const QVariantMap known = requests_.knownStreamWithID(id);
    if (known.isEmpty()) return requests_.loadLiveStreamWithID(id, use);
    requests_.loadLiveStreamWithID(id, whenAnsweredWithin(startPatience, use, known));
}

void HYYouTubeStreamingService::useNewStream(Prepared done) {
    const auto fail = [this, done](const QString& message) {
        log(message);
        if (mayAlert()) showAlertWith(message);
        done(false);
    };
    requests_.createLiveStreamForBroadcast(started_, [=, this](const QVariantMap& stream) {
        if (!takeStream(stream))
            return fail("The Youtube streaming service failed to create a livestream id for a given broadcast. There "
                        "was no stream data fetched for stream settings.");
        logProgress("New live stream id has been created.");
        const QString id = textOf(stream["id"]);
        requests_.bindStreamWithID(id, started_, [=, this](bool isBound) {
            const QString outcome = QStringLiteral("The Youtube streaming service %1 to bind the Youtube livestream id "
                                                   "to a given broadcast.");
            if (!isBound) return fail(outcome.arg("failed"));
            logProgress(outcome.arg("succeeded"));
            started_->boundStreamID = streamID_ = id;
            started_->start();
            done(true);
        });
    });
}

void HYYouTubeStreamingService::end(Ended done) {
    if (const auto broadcast = std::exchange(started_, {})) {
        if (hasRun()) {
            endedID_ = broadcast->id;
            endedAt_ = Clock::now();
        } else
            broadcast->updateStatus(statusBeforeStart_);
        selectedBroadcastDidChange();
        if (hasRun() && broadcast->endsWithStream)
            Queue::main().after(autoStopped, [weak = weakOf(this)] {
                if (const auto self = weak.lock()) self->soon([self] { self->loadBroadcasts(true); });
            });
        else if (hasRun() && isStoppedByUser && preferredBroadcastEndEventWithShowEnd())
            askWhetherItIsOver(broadcast);
        loadBroadcasts(true);
    }
    done({});
}

void HYYouTubeStreamingService::askWhetherItIsOver(const Broadcast& broadcast) {
    Alert alert(
        QStringLiteral("Is “%1” over?").arg(broadcast->title),
        QStringLiteral("The stream has stopped, but the broadcast is still open at %1: whoever waits there will see "
                       "what you stream next. Once it has ended, nobody can open it again.")
            .arg(streamingServiceAccountName()), // other channels may have one of that title
        {"Keep It Open", "End Broadcast"});
    alert.style = Alert::Informational;
    alert.cancelButton = 0;
    Alert::withdraw(question_); // the stop's own, when the button is pressed
    // The show may be closed by then, and the broadcast still has to end.
    question_ = alert.beginSheet(nullptr, [self = refOf(this), broadcast](int response, bool) {
        if (response == Alert::SecondButton) self->endBroadcast(broadcast);
    });
}

void HYYouTubeStreamingService::endOpenBroadcast() {
    if (const auto broadcast = selectedBroadcast()) askWhetherItIsOver(broadcast);
}

// The user may have chosen another one before answering.
void HYYouTubeStreamingService::endBroadcast(const Broadcast& broadcast) {
    takeTurn([this, broadcast] {
        if (started_ && started_->id == broadcast->id) return finishTurn(); // it is on air again
        const auto finish = [this] {
            loadBroadcasts(true);
            finishTurn();
        };
        askWhetherStreamedElsewhere(broadcast, [=, this](std::optional<bool> isStreamed) {
            if (isStreamed == true) {
                showAlertWith(QStringLiteral("“%1” is on air from elsewhere.").arg(broadcast->title),
                              "Another output, show or computer streams to it. Stop that stream first.");
                return finish();
            }
            requests_.completeBroadcast(broadcast, [=, this](const Error& error) {
                if (!error && broadcast->id == preferredBroadcast()) { // nothing to look for
                    preferredBroadcast = QString();
                    chosenTitle = QString();
                    if (const auto selected = selectedBroadcast()) selected->stop();
                    selectedBroadcast = nullptr;
                }
                finish();
            });
        });
    });
}

QVariantMap HYYouTubeStreamingService::dictionaryRepresentation() const {
    const auto present = [](const QString& text) { return text.isNull() ? QString("") : text; };
    QVariantMap dictionary = PlatformStreamingService::dictionaryRepresentation();
    dictionary.insert({{"endEventWithShowEnd", preferredBroadcastEndEventWithShowEnd()},
                       {"title", present(videoTitle)},
                       {"description", present(videoDescription)},
                       {"receivingComments", receiveComments()}});
    if (!preferredBroadcast().isNull())
        dictionary.insert({{"ytBroadcast", preferredBroadcast()}, {"ytBroadcastTitle", chosenTitle()}});
    return dictionary;
}

void HYYouTubeStreamingService::restoreWithDictionary(const QVariantMap& dictionary) {
    PlatformStreamingService::restoreWithDictionary(dictionary);
    if (const auto flag = boolValue(dictionary["endEventWithShowEnd"])) preferredBroadcastEndEventWithShowEnd = *flag;
    if (const auto flag = boolValue(dictionary["receivingComments"])) receiveComments = *flag;
    for (const auto& [key, property] : {std::pair("ytBroadcast", &preferredBroadcast),
                                        {"ytBroadcastTitle", &chosenTitle},
                                        {"title", &videoTitle},
                                        {"description", &videoDescription}})
        if (const QString text = textOf(dictionary[key]); !text.isNull()) *property = text;
    if (chosenTitle().isEmpty()) chosenTitle = preferredBroadcast;
    soon([this] {
        if (!broadcasts.isEmpty()) updateSelection();
    });
}

} // namespace vela
