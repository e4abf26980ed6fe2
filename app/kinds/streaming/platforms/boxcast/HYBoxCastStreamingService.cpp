#include "app/kinds/streaming/platforms/boxcast/HYBoxCastStreamingService.h"

#include "app/kinds/streaming/services/HYStreamingServicesManager.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/social/boxcast/NMBoxCastClient.h"

namespace vela {

namespace {

const bool added = addStreamingServiceKind<HYBoxCastStreamingService>(NMWebServiceProvider::boxCast);

const Fields& storedFields() {
    static const Fields fields{{.key = "preferredBroadcast", .storedKey = "boxCastBroadcast"},
                               {.key = "preferredChannel", .storedKey = "boxCastChannel"},
                               {.key = "chosenTitle", .storedKey = "boxCastTitle"}};
    return fields;
}

// The client tells of an empty one by an error. Who has no channel may well have broadcasts.
template <typename List> std::optional<List> listIn(const std::optional<List>& list, const Error& error) {
    return isSocialError(error, NMSocialNetworkingJSONError::noArrayProvided) ? List() : list;
}

} // namespace

HYBoxCastStreamingService::HYBoxCastStreamingService(Ref<NMAccount> account)
    : PlatformStreamingService(std::move(account), {"BoxCast", "B", "boxCast"}) {}

void HYBoxCastStreamingService::setup() {
    PlatformStreamingService::setup();
    followAccount([this] { findStoredChoice(); });
}

// So that a show can stream without its pane having been opened.
void HYBoxCastStreamingService::findStoredChoice() {
    if (selectedBroadcast() || preferredBroadcast().isNull() || std::exchange(isFindingChoice_, true)) return;
    reloadBroadcastData([this](bool, const Error&) { isFindingChoice_ = false; });
}

QStringList HYBoxCastStreamingService::keyPathsAffecting(const QString& key) const {
    if (key == "readyForStreaming") return {"selectedBroadcast"};
    return PlatformStreamingService::keyPathsAffecting(key);
}

void HYBoxCastStreamingService::reloadBroadcastData(Completion done) {
    if (accessToken().isEmpty()) return done(false, {});
    const Completion finish = [this, done](bool hasSucceeded, const Error& error) {
        selectPreferredBroadcast(); // among the new broadcasts, whatever became of the channels
        didLook(error, isOutage(error), [this] { reloadBroadcastData([](bool, const Error&) {}); });
        noteRefusal("the list of your broadcasts", error);
        done(hasSucceeded, error);
    };
    updateBroadcastList([this, finish](bool hasSucceeded, const Error& error) {
        hasSucceeded ? updateChannelList(finish) : finish(false, error);
    });
}

void HYBoxCastStreamingService::updateBroadcastList(Completion done) {
    NMBoxCastClient::shared().fetchBroadcastList(NMAccountConstants::BoxCast::broadcastsListPath,
                                                 bearerHeader(accessToken()),
                                                 whenAnswered([this, done](const auto& answer, const Error& error) {
                                                     const auto list = listIn(answer, error);
                                                     if (list) broadcasts = *list;
                                                     done(list.has_value(), list ? Error() : error);
                                                 }));
}

void HYBoxCastStreamingService::updateChannelList(Completion done) {
    const auto handler = [this, done](const std::optional<NMBoxCastClient::Channels>& answer, const Error& error) {
        const auto list = listIn(answer, error);
        if (!list) return done(false, error);
        QList<Broadcast> listed;
        for (const auto& channel : *list) listed += channel->broadcasts();
        channels = *list;
        channelBroadcasts = listed;
        done(true, {});
    };
    NMBoxCastClient::shared().fetchChannelList(NMAccountConstants::BoxCast::channelsListPath,
                                               bearerHeader(accessToken()), whenAnswered(handler));
}

void HYBoxCastStreamingService::selectPreferredBroadcast() {
    const auto listed = channelBroadcasts() + broadcasts();
    const auto found = std::ranges::find_if(listed, [this](const Broadcast& each) {
        return each->id == preferredBroadcast() && each->channelId == preferredChannel();
    });
    selectedBroadcast = found == listed.end() ? nullptr : *found;
}

void HYBoxCastStreamingService::selectedBroadcastDidChange() {
    const auto broadcast = selectedBroadcast();
    if (!broadcast) return;
    if (broadcast->id == preferredBroadcast() && broadcast->channelId == preferredChannel()) return;
    preferredBroadcast = broadcast->id;
    preferredChannel = broadcast->channelId;
    rememberChoice(broadcast->name, broadcast->id);
}

void HYBoxCastStreamingService::prepare(bool isReconnect, Prepared done) {
    // The pane is shown between two connections, and may choose another broadcast by itself.
    if (isReconnect) return done(true);
    const auto broadcast = selectedBroadcast();
    if (!broadcast || !broadcast->isRTMPUrlValid()) return done(false);
    streamRTMPSettings->ingestServerUrlString = broadcast->rtmpURL().toString();
    streamRTMPSettings->broadcastServerUrlString = broadcast->viewerURL.toString();
    done(true);
}

// The lists are asked for with many requests, and the next start need not wait for them.
void HYBoxCastStreamingService::end(Ended done) {
    reloadBroadcastData([](bool, const Error&) {});
    done({});
}

QVariantMap HYBoxCastStreamingService::dictionaryRepresentation() const {
    QVariantMap dictionary = PlatformStreamingService::dictionaryRepresentation();
    storedFields().save(*this, dictionary);
    return dictionary;
}

void HYBoxCastStreamingService::restoreWithDictionary(const QVariantMap& dictionary) {
    PlatformStreamingService::restoreWithDictionary(dictionary);
    storedFields().restore(*this, dictionary);
    if (chosenTitle().isEmpty()) chosenTitle = preferredBroadcast;
    soon([this] { findStoredChoice(); });
}

} // namespace vela
