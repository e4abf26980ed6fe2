#include "app/kinds/streaming/platforms/screen9/HYScreen9StreamingService.h"

#include "app/kinds/streaming/services/HYStreamingServicesManager.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/kinds/NMScreen9Account.h"
#include "libs/social/SocialReading.h"
#include "libs/social/screen9/NMScreen9Client.h"

namespace vela {

namespace {

const bool added = addStreamingServiceKind<HYScreen9StreamingService>(NMScreen9Account::provider);

const Fields& storedFields() {
    static const Fields fields{{.key = "preferredChannel", .storedKey = "screen9Channel"},
                               {.key = "chosenTitle", .storedKey = "screen9Title"}};
    return fields;
}

} // namespace

HYScreen9StreamingService::HYScreen9StreamingService(Ref<NMAccount> account)
    : PlatformStreamingService(std::move(account), {"Quickchannel", "S", "screen9"}) {}

void HYScreen9StreamingService::setup() {
    PlatformStreamingService::setup();
    followAccount([this] { accountDidChange(); });
}

QString HYScreen9StreamingService::accountId() const {
    const auto screen9Account = std::dynamic_pointer_cast<NMScreen9Account>(account);
    return screen9Account ? screen9Account->accountId() : QString();
}

// A login may reach several accounts. Once the user has chosen another, nothing may go to a channel of the one before.
void HYScreen9StreamingService::accountDidChange() {
    const QString id = accountId();
    if (std::exchange(listedAccount_, id) != id) {
        selectedLiveChannel = nullptr;
        liveChannels.clear();
    }
    findStoredChoice();
}

// So that a show can stream without its pane having been opened.
void HYScreen9StreamingService::findStoredChoice() {
    if (!selectedLiveChannel() && !preferredChannel().isNull()) reloadBroadcastData([](bool, const Error&) {});
}

QStringList HYScreen9StreamingService::keyPathsAffecting(const QString& key) const {
    if (key == "readyForStreaming") return {"selectedLiveChannel"};
    return PlatformStreamingService::keyPathsAffecting(key);
}

void HYScreen9StreamingService::reloadBroadcastData(std::function<void(bool, const Error&)> done) {
    const QString id = accountId();
    if (id.isEmpty() || accessToken().isEmpty()) return done(false, {});
    NMScreen9Client::shared().fetchLiveChannelList(
        percentEncoded(id) + NMAccountConstants::Screen9::liveChannelListPath, id, bearerHeader(accessToken()),
        whenAnswered([=, this](const std::optional<NMScreen9Client::Channels>& list, const Error& error) {
            if (id != accountId()) return done(false, {}); // another was chosen meanwhile
            if (list) {
                liveChannels = *list;
                selectPreferredChannel();
            }
            didLook(error, isOutage(error), [this] { reloadBroadcastData([](bool, const Error&) {}); });
            noteRefusal("the list of your channels", error);
            done(list && !list->isEmpty(), error);
        }));
}

void HYScreen9StreamingService::selectPreferredChannel() {
    const auto listed = liveChannels();
    const auto found =
        std::ranges::find_if(listed, [this](const auto& each) { return each->id == preferredChannel(); });
    selectedLiveChannel = found == listed.end() ? nullptr : *found;
}

void HYScreen9StreamingService::selectedLiveChannelDidChange() {
    const auto channel = selectedLiveChannel();
    if (!channel || channel->id == preferredChannel()) return;
    preferredChannel = channel->id;
    rememberChoice(channel->name, channel->id);
}

void HYScreen9StreamingService::prepare(bool isReconnect, Prepared done) {
    // The pane is shown between two connections, and may choose another channel by itself.
    if (isReconnect) return done(true);
    const auto channel = selectedLiveChannel();
    if (!channel || channel->ingestUrls.isEmpty()) return done(false);
    streamRTMPSettings->ingestServerUrlString = channel->ingestUrls.first();
    streamRTMPSettings->streamKey = channel->ingestStream;
    done(true);
}

QVariantMap HYScreen9StreamingService::dictionaryRepresentation() const {
    QVariantMap dictionary = PlatformStreamingService::dictionaryRepresentation();
    storedFields().save(*this, dictionary);
    return dictionary;
}

void HYScreen9StreamingService::restoreWithDictionary(const QVariantMap& dictionary) {
    PlatformStreamingService::restoreWithDictionary(dictionary);
    storedFields().restore(*this, dictionary);
    soon([this] { findStoredChoice(); });
}

} // namespace vela
