#include "app/kinds/social/source/services/HYSocialSourceServiceFacebook.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/kinds/social/comments/StrangersInput.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestination.h"
#include "libs/accounts/kinds/NMFacebookAccount.h"
#include "libs/networking/SupportAdvice.h"
#include "libs/social/facebook/NMFacebookSocialSourceAPIClient.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"

namespace vela {

namespace {

using Service = HYSocialSourceServiceFacebook;
using Configuration = Service::Configuration;

// How the target of a live video or a page is stored.
enum StoredTarget { Record, CustomID, OutputDestination };

void warn(const char* message) {
    HYDiagnostics::shared().reportWarningWithMessage(message);
}

// Requests use the service's own account.
template <typename T> T withoutToken(T record) {
    record.account.accessToken = "";
    return record;
}

template <typename T> std::optional<Configuration::Target> recordIn(const QVariant& stored) {
    if (const auto record = T::fromDictionary(stored)) return withoutToken(*record);
    return std::nullopt;
}

QString graphIDOf(const Configuration::Target& target) {
    if (const auto* video = std::get_if<Service::LiveVideo>(&target)) return video->id;
    if (const auto* page = std::get_if<Service::Page>(&target)) return page->id;
    const auto* typed = std::get_if<QString>(&target);
    return typed ? *typed : QString();
}

QVariantMap dictionaryOf(const FacebookReactions& reactions) {
    QVariantMap counts;
    for (auto entry = reactions.begin(); entry != reactions.end(); ++entry) counts.insert(entry.key(), *entry);
    return counts;
}

} // namespace

Service::HYSocialSourceServiceFacebook(const Ref<NMFacebookAccount>& account, Weak<HYOutputDestinationManager> provider,
                                       QString sourceName)
    : HYSocialSourceService(account, HYSocialSourceFacebookType, HYProtocolSocialServiceKeyFacebook),
      sourceName(std::move(sourceName)),
      outputDestinationProvider_(std::move(provider)) {}

void Service::setup() {
    tallyObserver_ = tallyState.observe(this, [this](HYTallyState) {
        dispatch_async_to_main_if_needed([self = refOf(this)] { self->propagateTallyState(); });
    });
}

NMFacebookUserAccount Service::user() const {
    return std::static_pointer_cast<NMFacebookAccount>(account);
}

auto Service::ownConfiguration() const -> Ref<const Configuration> {
    return std::dynamic_pointer_cast<const Configuration>(configuration());
}

QString Service::name() const {
    const auto own = ownConfiguration();
    if (!own) return QStringLiteral("Facebook");
    if (std::holds_alternative<QUuid>(own->target)) return {}; // the source is named after its output
    if (const auto* page = std::get_if<Page>(&own->target)) return page->name + " Likes";
    return std::array{"Facebook Live Video Comments & Reactions", "Facebook Page Likes", "Facebook Post Reactions"}.at(
        own->kind);
}

QString Service::summary() const {
    const auto own = ownConfiguration();
    return own ? std::array{"Live Comments & Reactions", "Page Likes", "Post Reactions"}.at(own->kind)
               : "Waiting for Configuration";
}

// ---- Following

void Service::start(const SocialConfiguration& wanted) {
    const auto own = ownConfiguration(), next = std::dynamic_pointer_cast<const Configuration>(wanted);
    if (own && next && *own == *next) return;
    if (!configuration() && !wanted) return warn("start(with:): Nothing to start.");
    changeConfiguration(wanted);
}

void Service::restart() {
    outputDestinationObservers_.clear();
    stopReceivingLiveComments();
    pollingFeed_.reset();
    const auto own = ownConfiguration();
    if (!own) return warn("start(): No available configuration.");

    const QString id = graphIDOf(own->target);
    if (own->kind == Configuration::pageLikes)
        pollingFeed_ = make<NMFacebookPageLikesFeed>(id, user(), weakOf(this));
    else if (own->kind == Configuration::postReactions)
        pollingFeed_ = make<NMFacebookPostReactionsFeed>(id, user(), weakOf(this));
    else if (const auto* output = std::get_if<QUuid>(&own->target))
        followOutput(*output);
    else
        startReceivingLiveComments(id);
    propagateTallyState();
}

void Service::followOutput(const QUuid& output) {
    for (const char* name :
         {"HYFacebookStreamingServiceStreamingDidChangeNotification", "HYFacebookStreamingServiceDidEnd"})
        outputDestinationObservers_.push_back(NotificationCenter::shared().observe(
            this, name, nullptr, [this, output](Notification& change) { streamingDidChange(output, change); },
            dispatch_async_to_main_if_needed));
}

void Service::streamingDidChange(const QUuid& output, const Notification& change) {
    const auto outputs = outputDestinationProvider_.lock();
    const auto found = outputs ? outputs->outputDestinationForUUID(output.toString(QUuid::WithoutBraces)) : nullptr;
    if (!found) return warn("start(): No available output destinaton.");
    const auto stream = std::dynamic_pointer_cast<HYStreamWriterOutputDestination>(found);
    if (!stream || !change.sender || stream->streamSettings()->selectedStreamingService() != change.sender) return;
    const auto video = stringValue(change.userInfo.value("postID"));
    if (video && change.name != u"HYFacebookStreamingServiceDidEnd")
        startReceivingLiveComments(*video);
    else
        stopReceivingLiveComments();
}

void Service::startReceivingLiveComments(const QString& identifier) {
    using namespace NMFacebookSocialSourceAPIClient;
    stopReceivingLiveComments();
    const QString token = account->accessToken();
    if (token.isNull()) return warn("startReceivingLiveComments(for:): No available access token.");
    const auto open = [weak = weakOf(this), check = check_, identifier] {
        const auto self = weak.lock();
        if (!self) return warn("startReceivingLiveComments(for:): No available instance or account.");
        if (self->check_ == check)
            self->liveCommentsAndReactions_ = make<NMFacebookLiveReactionFeed>(identifier, self->user(), weak);
    };
    validateObject(identifier, token, [open](bool isLive, const std::optional<LiveVideoIdError>& error) {
        if (isLive) Queue::main().async(open);
        if (error) HYDiagnostics::shared().reportError(error->asNSError());
    });
}

void Service::stopReceivingLiveComments() {
    ++check_;
    if (const auto feed = std::exchange(liveCommentsAndReactions_, nullptr)) feed->stop();
}

void Service::propagateTallyState() {
    using Activity = NMFacebookPollingFeed::Activity;
    const HYTallyState state = tallyState;
    if (pollingFeed_)
        pollingFeed_->setActivity(state == HYTallyStateOff       ? Activity::inactive
                                  : state == HYTallyStateProgram ? Activity::live
                                                                 : Activity::preview);
}

// ---- What arrives

void Service::facebookLiveReactionFeedReceivedComment(NMFacebookLiveReactionFeed&,
                                                      const NMFacebookLiveReactionFeed::Comment& received) {
    const auto comment =
        makeComment(received.message, received.authorName, received.publishedAt, received.userImageURL);
    comment->attachmentURL = webAddressOrNone(received.attachmentURL);
    comment->attachmentImageURL = webAddressOrNone(received.attachmentImageURL);
    announce({comment});
}

void Service::takeCounts(const Object& feed, const QString& key, const QVariant& counts) {
    dispatch_async_to_main_if_needed([self = refOf(this), from = feed.shared_from_this(), key, counts] {
        if (from == self->pollingFeed_ || from == self->liveCommentsAndReactions_)
            self->data = QVariantMap{{key, counts}};
    });
}

void Service::facebookLiveReactionFeedReceivedReactions(NMFacebookLiveReactionFeed& feed,
                                                        const FacebookReactions& reactions) {
    takeCounts(feed, HYProtocolSocialServiceFacebookMetricReactions, dictionaryOf(reactions));
}

void Service::facebookPostReactionsFeed(NMFacebookPostReactionsFeed& feed, const FacebookReactions& reactions) {
    takeCounts(feed, HYProtocolSocialServiceFacebookMetricReactions, dictionaryOf(reactions));
}

void Service::facebookPageLikesFeed(NMFacebookPageLikesFeed& feed, qint64 likes) {
    takeCounts(feed, HYProtocolSocialServiceFacebookMetricPagelikes, likes);
}

void Service::facebookLiveReactionFeedReceivedError(NMFacebookLiveReactionFeed& feed, const Error& error,
                                                    bool willReconnect) {
    if (willReconnect || liveCommentsAndReactions_.get() != &feed) return; // both of its streams may fail
    const auto failed = liveCommentsAndReactions_;                         // it is calling
    stopReceivingLiveComments();
    // Without the server's reply, which may quote the token.
    HYDiagnostics::shared().reportError(Error::describing(error.domain(), error.code(), error.localizedDescription()));
    Alert(QStringLiteral("\nSource name:%1\n\nThe Facebook live reaction feed has encountered an error while loading "
                         "live data from the Facebook API. (Code %2: %3)")
              .arg(sourceName, QString::number(error.code()), error.localizedDescription()),
          "Please make sure that your account is set up correctly and you are connected to the Internet. Facebook may "
          "also be experiencing problems." +
              supportAdvice(" If the problem persists, contact %1."),
          {"Ok"})
        .beginSheet(nullptr, [](int, bool) {});
}

// ---- Saving

QVariantMap Service::dictionaryRepresentation() const {
    const auto own = ownConfiguration();
    if (!own) return {};
    const Configuration::Target& target = own->target;
    if (own->kind == Configuration::postReactions) return storedCase(own->kind, graphIDOf(target));
    QVariantMap stored = storedCase(CustomID, graphIDOf(target));
    if (const auto* video = std::get_if<LiveVideo>(&target))
        stored = storedCase(Record, withoutToken(*video).dictionary());
    else if (const auto* page = std::get_if<Page>(&target))
        stored = storedCase(Record, withoutToken(*page).dictionary());
    else if (const auto* output = std::get_if<QUuid>(&target))
        stored = storedCase(OutputDestination, output->toString(QUuid::WithoutBraces).toUpper());
    return storedCase(own->kind, stored);
}

void Service::restore(const QVariantMap& dictionary) {
    start(decode(dictionary));
}

SocialConfiguration Service::decode(const QVariantMap& dictionary) {
    const int kind = caseIn(dictionary);
    const bool isVideo = kind == Configuration::liveCommentsAndReactions, isPost = kind == Configuration::postReactions;
    const int form = isPost ? CustomID : caseIn(valueIn(dictionary));
    const QVariant value = isPost ? valueIn(dictionary) : valueIn(valueIn(dictionary));
    if (kind < 0 || kind > Configuration::postReactions || form < 0 ||
        form > (isVideo ? OutputDestination : CustomID)) {
        warn("init(from:): Failed to decode.");
        return nullptr;
    }
    std::optional<Configuration::Target> target;
    if (form == Record)
        target = isVideo ? recordIn<LiveVideo>(value) : recordIn<Page>(value);
    else if (form == CustomID && stringValue(value))
        target = value.toString();
    else if (const QUuid output(value.toString()); !output.isNull())
        target = output;
    return target ? std::make_shared<Configuration>(Configuration::Kind(kind), *target) : nullptr;
}

} // namespace vela
