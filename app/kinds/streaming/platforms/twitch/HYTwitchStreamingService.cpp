#include "app/kinds/streaming/platforms/twitch/HYTwitchStreamingService.h"

#include "app/kinds/streaming/services/HYStreamingServicesManager.h"
#include "libs/accounts/NMAccount.h"
#include "libs/accounts/services/NMTwitchNetworkService.h"
#include "libs/accounts/web/WebServices.h"
#include "libs/social/SocialReading.h"
#include "libs/social/errors/SocialErrors.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

constexpr auto twitch = NMWebServiceProvider::twitch;
const bool added = addStreamingServiceKind<HYTwitchStreamingService>(twitch);

QVariantMap firstElement(const JsonAnswer& answer) {
    return answer.object.value("data").toList().value(0).toMap();
}

QString unreadable(const QString& what, const JsonAnswer& answer) {
    return "Loading Twitch " + what +
           " failed. NSJSONSerialization failed with error: " + answer.error.localizedDescription();
}

bool isOutage(const JsonAnswer& answer) {
    return answer.status == 0 || answer.status >= 500;
}

// Twitch gives no key to a user without it.
QString twoFactorAdvice() {
    return "Twitch wants two-factor authentication before you can stream. Switch it on at " +
           WebServices::shared().address(twitch, "web", "/settings/security") + '.';
}

} // namespace

HYTwitchIngestServer::HYTwitchIngestServer(const QVariantMap& entry)
    : defaultServer(boolValue(entry["default"]).value_or(false)),
      name(textOf(entry["name"])),
      url(textOf(entry[entry.contains("url_template_secure") ? "url_template_secure" : "url_template"])) {}

HYTwitchStreamingService::HYTwitchStreamingService(Ref<NMAccount> account)
    : PlatformStreamingService(std::move(account), {"Twitch", "T", "twitch"}) {}

void HYTwitchStreamingService::setup() {
    PlatformStreamingService::setup();
    followAccount([this] { twitchTokenDidChange(); });
}

void HYTwitchStreamingService::twitchTokenDidChange() {
    if (accessToken().isEmpty()) return;
    loadStreamKey(false, [] {});
    loadServers(false, [] {});
}

void HYTwitchStreamingService::request(const QString& role, const QString& path, bool isWanted,
                                       std::function<void(const JsonAnswer&)> handler, const QByteArray& body) {
    const auto client =
        account ? std::dynamic_pointer_cast<NMTwitchNetworkService>(account->networkService()) : nullptr;
    const auto answered = whenAnswered([=, this](const JsonAnswer& answer) {
        if (answer.status != 401 || !isWanted) return handler(answer);
        client->requestAccountAccessTokenRenewal(whenAnswered(
            [=, this](bool isRenewed) { isRenewed ? request(role, path, false, handler, body) : handler(answer); }));
    });
    auto request =
        client ? client->urlUserRequestForTwitchWith(WebServices::shared().url(twitch, role, path), accessToken())
               : std::nullopt;
    if (!request) return answered(JsonAnswer::of(socialError(NMSocialNetworkingRequestError::urlNotProvided)));
    if (!body.isEmpty()) {
        request->method = "PATCH";
        request->body = body;
        request->headers.set("Content-Type", "application/json");
    }
    sendToService(*request, [answered](Result<HttpAnswer> answer) { answered(JsonAnswer::of(answer)); });
}

void HYTwitchStreamingService::tell(const QString& what, const Refusal& refusal, bool isWanted) {
    isWanted ? tellRefusal(what, refusal) : noteRefusal(what, refusal);
}

void HYTwitchStreamingService::loadBroadcaster(bool isWanted, Block done) {
    if (!loadedBroadcasterID_.isEmpty()) return done();
    request("api", "/helix/users?", isWanted, [=, this](const JsonAnswer& answer) {
        isKeyAwaited_ = isOutage(answer);
        const QVariantMap user = firstElement(answer);
        loadedBroadcasterID_ = stringValue(user.value("id")).value_or("");
        if (const QString login = textOf(user.value("login")); !login.isEmpty())
            loadedChannelURL_ = WebServices::shared().address(twitch, "web", '/' + percentEncoded(login));
        if (const auto refusal = answer.refusal())
            tell("the look for your channel", *refusal, isWanted);
        else if (loadedBroadcasterID_.isEmpty())
            log(unreadable("broadcaster id", answer));
        done();
    });
}

void HYTwitchStreamingService::loadStreamKey(bool isWanted, Block done) {
    loadBroadcaster(isWanted, [=, this] {
        if (loadedBroadcasterID_.isEmpty()) return done();
        request("api", "/helix/streams/key?broadcaster_id=" + percentEncoded(loadedBroadcasterID_), isWanted,
                [=, this](const JsonAnswer& answer) {
                    takeStreamKey(answer, isWanted);
                    done();
                });
    });
}

void HYTwitchStreamingService::takeStreamKey(const JsonAnswer& answer, bool isWanted) {
    isKeyAwaited_ = isOutage(answer);
    if (const auto key = stringValue(firstElement(answer)["stream_key"])) {
        loadedStreamKey_ = *key;
    } else if (auto refusal = answer.refusal()) {
        if (answer.status == 403) refusal->text += "\n\n" + twoFactorAdvice();
        tell("to give the stream key", *refusal, isWanted);
    } else {
        log(unreadable("stream key", answer));
    }
}

void HYTwitchStreamingService::loadServers(bool isWanted, Block done) {
    request("ingests", "/ingests", false, [=, this](const JsonAnswer& answer) {
        if (answer.failure == JsonAnswer::Transport && !isWanted)
            log("Loading Twitch servers failed with error: " + answer.error.localizedDescription());
        else if (answer.failure == JsonAnswer::Transport)
            tellFailure("Twitch", "fetching the ingest servers from the Twitch API",
                        "Loading Twitch servers failed with error", answer.error);
        else if (const auto refusal = answer.refusal())
            noteRefusal("the list of servers", *refusal);
        else if (!answer)
            log(unreadable("servers", answer));
        else if (const auto entries = objectsOf(answer.object.value("ingests")))
            takeServers(*entries);
        const auto refusal = answer.refusal();
        didLook(refusal ? errorWithDescription(refusal->text) : answer.error,
                refusal ? refusal->status >= 500 : bool(answer.error), [this] { reloadServers(); });
        done();
    });
}

void HYTwitchStreamingService::takeServers(const QList<QVariantMap>& entries) {
    QList<Ref<HYTwitchIngestServer>> servers;
    for (const QVariantMap& entry : entries) servers.append(make<HYTwitchIngestServer>(entry));
    ingestServers = servers;
    selectPreferredServer();
    if (servers.isEmpty() || servers.contains(selectedServer())) return;
    // Any server leads to the same channel, but that is no choice of the user's.
    const auto usual = std::ranges::find_if(servers, [](const auto& server) { return server->defaultServer; });
    const QString chosen = preferredServerName;
    selectedServer = usual == servers.end() ? servers.first() : *usual;
    preferredServerName = chosen;
}

void HYTwitchStreamingService::selectPreferredServer() {
    const QString wanted = preferredServerName;
    for (const auto& server : ingestServers())
        if (!wanted.isEmpty() && server->name == wanted) selectedServer = server;
}

void HYTwitchStreamingService::selectedServerDidChange() {
    if (const auto server = selectedServer()) preferredServerName = server->name;
}

void HYTwitchStreamingService::channelTitleDidChange() {
    if (streaming()) sendChannelTitle();
}

void HYTwitchStreamingService::sendChannelTitle() {
    const QString title = channelTitle;
    if (title.isEmpty()) return; // Twitch refuses it
    loadBroadcaster(true, [this, title] {
        if (loadedBroadcasterID_.isEmpty()) return;
        const auto handler = [this](const JsonAnswer& answer) {
            if (answer.failure == JsonAnswer::Transport)
                tellFailure("Twitch", "updating the twitch channel title using the Twitch API",
                            "Updating Twitch channel title failed with error", answer.error);
            else if (const auto refusal = answer.refusal())
                tellRefusal("the title of your channel", *refusal);
        };
        request("api", "/helix/channels?broadcaster_id=" + percentEncoded(loadedBroadcasterID_), true, handler,
                *writeJson(QVariantMap{{"title", title}}));
    });
}

bool HYTwitchStreamingService::loadPreparedStreamSettings() {
    const auto server = selectedServer();
    if (loadedStreamKey_.isEmpty() || !server || server->url.isEmpty()) return false;
    streamRTMPSettings->ingestServerUrlString = QString(server->url).remove("{stream_key}");
    streamRTMPSettings->streamKey = loadedStreamKey_;
    streamRTMPSettings->broadcastServerUrlString = loadedChannelURL_;
    return true;
}

void HYTwitchStreamingService::prepare(bool isReconnect, Prepared done) {
    const bool hadKey = !loadedStreamKey_.isEmpty();
    const Block finish = [this, isReconnect, hadKey, done] {
        const bool isPrepared = loadPreparedStreamSettings();
        if (!isPrepared && mayAlert())
            showAlertWith(QStringLiteral("The Twitch streaming service has encountered an error while loading %1%2.")
                              .arg(hadKey ? "servers" : "the stream key",
                                   isReconnect ? " in preparation for automatic reconnect" : ""));
        if (isPrepared && !isReconnect) sendChannelTitle();
        done(isPrepared);
    };
    const Block findServer = [this, finish] { selectedServer() ? finish() : loadServers(true, finish); };
    hadKey ? findServer() : loadStreamKey(true, findServer);
}

// The user may have got a new key from Twitch, and the old one is refused.
void HYTwitchStreamingService::end(Ended done) {
    if (!hasRun()) loadedStreamKey_.clear();
    done({});
}

QVariantMap HYTwitchStreamingService::dictionaryRepresentation() const {
    QVariantMap dictionary = PlatformStreamingService::dictionaryRepresentation();
    if (!preferredServerName().isEmpty()) dictionary["selectedServerName"] = preferredServerName();
    if (!channelTitle().isEmpty()) dictionary["streamTitle"] = channelTitle();
    return dictionary;
}

void HYTwitchStreamingService::restoreWithDictionary(const QVariantMap& dictionary) {
    PlatformStreamingService::restoreWithDictionary(dictionary);
    if (const QString name = textOf(dictionary["selectedServerName"]); !name.isEmpty()) {
        preferredServerName = name;
        soon([this] { selectPreferredServer(); });
    }
    if (const QString title = textOf(dictionary["streamTitle"]); !title.isEmpty()) channelTitle = title;
}

} // namespace vela
