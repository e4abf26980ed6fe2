#include "app/kinds/streaming/platforms/twitch/HYTwitchStreamingService.h"

#include "app/base/shell/errors/HYErrorFactory.h"
#include "app/kinds/streaming/services/HYStreamingServicesManager.h"
#include "libs/accounts/NMAccount.h"
#include "libs/accounts/services/NMTwitchNetworkService.h"
#include "libs/accounts/web/WebServices.h"
#include "libs/foundation/BundleInformation.h"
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

Error errorCheckForDictionary(const QVariantMap& element) {
    const QVariant status = element.value("status");
    const qint64 code = integerValue(status).value_or(leadingInteger(textOf(status)));
    return code >= 400 && code <= 600 ? HYErrorFactory::createTwitchAPINSErorr(int(code)) : Error();
}

QString twoFactorAdvice(const Error& error) {
    return QStringLiteral(
               "velaCast encountered an error (Code %1: %2) while fetching your stream key from Twitch. Take "
               "these steps to resolve the issue:\n\n"
               "* Enable two-factor authentication (2FA) for your Twitch account. This is required by Twitch "
               "before you can begin brodacasting. Visit %3\n\n"
               "* Remove and re-add your Twitch account in the velaCast Preferences.\n\n"
               "If the problem persists, contact %4\n")
        .arg(QString::number(error.code()), error.localizedDescription(),
             WebServices::shared().address(twitch, "web", "/settings/security"),
             infoDict().value("NMSupportAddress").toString());
}

} // namespace

HYTwitchIngestServer::HYTwitchIngestServer(const QVariantMap& entry)
    : defaultServer(boolValue(entry["default"]).value_or(false)),
      name(textOf(entry["name"])),
      url(textOf(entry["url_template"])) {}

HYTwitchStreamingService::HYTwitchStreamingService(Ref<NMAccount> account)
    : PlatformStreamingService(std::move(account), {"Twitch", "T", "twitch"}) {}

void HYTwitchStreamingService::setup() {
    PlatformStreamingService::setup();
    followAccount([this] { twitchTokenDidChange(); });
}

void HYTwitchStreamingService::twitchTokenDidChange() {
    if (accessToken().isEmpty()) return;
    loadStreamKey([] {});
    loadServers([] {});
}

void HYTwitchStreamingService::request(const QString& role, const QString& path,
                                       std::function<void(const JsonAnswer&)> handler, const QByteArray& body) {
    const auto answered = whenAnswered(std::move(handler));
    const auto client =
        account ? std::dynamic_pointer_cast<NMTwitchNetworkService>(account->networkService()) : nullptr;
    auto request =
        client ? client->urlUserRequestForTwitchWith(WebServices::shared().url(twitch, role, path), accessToken())
               : std::nullopt;
    if (!request) return answered(JsonAnswer::of(socialError(NMSocialNetworkingRequestError::urlNotProvided)));
    if (!body.isEmpty()) {
        request->method = "PUT";
        request->body = body;
        request->headers.set("Content-Type", "application/json");
    }
    sendToService(*request, [answered](Result<HttpAnswer> answer) { answered(JsonAnswer::of(answer)); });
}

void HYTwitchStreamingService::loadBroadcasterID(Block done) {
    if (!loadedBroadcasterID_.isEmpty()) return done();
    request("api", "/helix/users?", [this, done](const JsonAnswer& answer) {
        if (!answer) log(unreadable("broadcaster id", answer));
        if (const auto id = stringValue(firstElement(answer).value("id"))) loadedBroadcasterID_ = *id;
        done();
    });
}

void HYTwitchStreamingService::loadStreamKey(Block done) {
    loadBroadcasterID([this, done] {
        if (loadedBroadcasterID_.isEmpty()) return done();
        request("api", "/helix/streams/key?broadcaster_id=" + percentEncoded(loadedBroadcasterID_),
                [this, done](const JsonAnswer& answer) {
                    answer ? takeStreamKey(answer) : log(unreadable("stream key", answer));
                    done();
                });
    });
}

void HYTwitchStreamingService::takeStreamKey(const JsonAnswer& answer) {
    const QVariantMap element = firstElement(answer);
    if (const auto key = stringValue(element["stream_key"])) loadedStreamKey_ = *key;
    if (element.contains("url")) loadedChannelURL_ = textOf(element["url"]);
    // A refusal has its status at the top. A token that has run out is renewed by the account, which tells of that.
    const Error error = errorCheckForDictionary(element.isEmpty() && answer.status != 401 ? answer.object : element);
    if (!error) return takeChannelTitle(element);
    log("Loading Twitch stream key failed with error: " + error.localizedDescription());
    report(error);
    if (mayAlert())
        showAlertWith("velaCast can't broadcast to Twitch using the provided account",
                      error.code() == 403 ? twoFactorAdvice(error) : "");
}

void HYTwitchStreamingService::loadServers(Block done) {
    request("ingests", "/ingests", [this, done](const JsonAnswer& answer) {
        if (answer.failure == JsonAnswer::Transport)
            tellFailure("Twitch", "fetching the ingest servers from the Twitch API",
                        "Loading Twitch servers failed with error", answer.error);
        else if (!answer)
            log(unreadable("servers", answer));
        else if (const auto entries = objectsOf(answer.object.value("ingests")))
            takeServers(*entries);
        done();
    });
}

void HYTwitchStreamingService::takeServers(const QList<QVariantMap>& entries) {
    QList<Ref<HYTwitchIngestServer>> servers;
    for (const QVariantMap& entry : entries) servers.append(make<HYTwitchIngestServer>(entry));
    ingestServers = servers;
    selectPreferredServer();
    if (selectedServer() || servers.isEmpty()) return;
    const auto usual = std::ranges::find_if(servers, [](const auto& server) { return server->defaultServer; });
    selectedServer = usual == servers.end() ? servers.first() : *usual;
}

void HYTwitchStreamingService::selectPreferredServer() {
    const QString wanted = preferredServerName;
    for (const auto& server : ingestServers())
        if (!wanted.isEmpty() && server->name == wanted) selectedServer = server;
}

void HYTwitchStreamingService::selectedServerDidChange() {
    if (const auto server = selectedServer()) preferredServerName = server->name;
}

void HYTwitchStreamingService::setChannelTitle(const QString& title) {
    if (title == channelTitle()) return;
    channelTitle = title;
    if (!title.isNull()) soon([this, title] { sendChannelTitle(title); });
}

void HYTwitchStreamingService::sendChannelTitle(const QString& title) {
    const auto handler = [this](const JsonAnswer& answer) {
        if (answer.failure == JsonAnswer::Transport)
            tellFailure("Twitch", "updating the twitch channel title using the Twitch API",
                        "Updating Twitch channel title failed with error", answer.error);
        else if (answer.failure == JsonAnswer::NotJson || answer.status >= 400)
            log("Fetching twitch channel title failed with error: " +
                (answer.error ? answer.error : statusCodeError(answer.status)).localizedDescription());
        else
            takeChannelTitle(answer.object);
    };
    request("api", "/helix/channels", handler, *writeJson(QVariantMap{{"channel", QVariantMap{{"status", title}}}}));
}

void HYTwitchStreamingService::takeChannelTitle(const QVariantMap& channel) {
    if (!channel.contains("status")) return;
    const QString title = textOf(channel["status"]);
    channelTitle = title.isEmpty() || title == u"null" ? QString("") : title;
}

bool HYTwitchStreamingService::loadPreparedStreamSettings() {
    const auto server = selectedServer();
    if (loadedStreamKey_.isEmpty() || !server || server->url.isEmpty()) return false;
    streamRTMPSettings->ingestServerUrlString = QString(server->url).remove("{stream_key}");
    streamRTMPSettings->streamKey = loadedStreamKey_;
    streamRTMPSettings->broadcastServerUrlString = loadedChannelURL_;
    return true;
}

void HYTwitchStreamingService::prepare(bool, Prepared done) {
    const bool hadKey = !loadedStreamKey_.isEmpty();
    const Block finish = [this, hadKey, done] {
        const bool isPrepared = loadPreparedStreamSettings();
        if (!isPrepared && mayAlert())
            showAlertWith(QStringLiteral("The Twitch streaming service has encountered an error while loading %1 in "
                                         "preparation for automatic reconnect.")
                              .arg(hadKey ? "servers" : "the stream key"));
        done(isPrepared);
    };
    const Block findServer = [this, finish] { selectedServer() ? finish() : loadServers(finish); };
    hadKey ? findServer() : loadStreamKey(findServer);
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
    if (const QString title = textOf(dictionary["streamTitle"]); !title.isEmpty()) setChannelTitle(title);
}

} // namespace vela
