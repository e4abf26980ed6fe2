#include "app/kinds/social/source/HYSocialSource.h"

#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/kinds/social/comments/CommentStore.h"
#include "app/kinds/social/source/services/HYSocialSourceServiceFacebook.h"
#include "app/kinds/social/source/services/HYSocialSourceServiceYouTube.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestination.h"
#include "app/kinds/streaming/services/AccountTrouble.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/kinds/NMYoutubeAccount.h"
#include "libs/social/youtube/NMYoutubeLiveBroadcast.h"
#include "platform/data/Values.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"

namespace vela {

namespace {

const bool added = addSourceKind<HYSocialSource>("HYSocialSource", "com.nemba.velaCast.sources.socialSource",
                                                 {.className = "HYSocialSourceTemplate",
                                                  .name = "Social Media",
                                                  .categoryKey = "Data Source",
                                                  .order = 25,
                                                  .iconType = HYSocialSourceType,
                                                  .helpText = "Comments, reactions and statistics from YouTube.",
                                                  .otherWords = "chat viewers",
                                                  .helpTopic = "HYHTSourcesSocialMedia"});

const QString AccountKey = QStringLiteral("account"), ConfigurationKey = QStringLiteral("serviceConfiguration"),
              OutputKey = QStringLiteral("representedOutputDestination");
const QString BroadcastKey = QStringLiteral("selectedBroadcast"); // of a service that streams to YouTube

// At half-time viewers write on. Whoever forgets to end a broadcast shall not find the day's quota spent in the
// morning.
constexpr Seconds longestBreak(3600);

using Output = Ref<HYStreamWriterOutputDestination>;

Ref<HYStreamingService> streamingServiceOf(const Output& output) {
    const auto settings = output ? output->streamSettings() : nullptr;
    return settings ? settings->selectedStreamingService() : nullptr;
}

Ref<NMAccount> streamingAccountOf(const Output& output) {
    const auto streaming = streamingServiceOf(output);
    return streaming ? streaming->account : nullptr;
}

Ref<NMYoutubeLiveBroadcast> broadcastOf(const Ref<HYStreamingService>& streaming) {
    if (!streaming || !streaming->hasKey(BroadcastKey)) return nullptr;
    return fromVariant<Ref<NMYoutubeLiveBroadcast>>(streaming->valueForKey(BroadcastKey)).value_or(nullptr);
}

// By its name only when it was added anew: several may have the same.
Ref<NMAccount> storedAccount(const QVariantMap& stored) {
    const NMAccountManager& manager = NMAccountManager::shared();
    if (const auto own = manager.accountFor(QUuid(stored.value("accountUUID").toString()))) return own;
    const auto type = stringValue(stored.value("accountType")), user = stringValue(stored.value("accountUsername"));
    return type && user ? manager.accountExistsFor(*type, *user) : nullptr;
}

} // namespace

void HYSocialSource::setup() {
    HYSource::setup();
    updateNameFallback();
    updateImages();
    observations_.push_back(observe(this, "tallyState", [this](const Change&) {
        if (const auto current = service()) current->tallyState = tallyState();
    }));
    observations_.push_back(observeOnMain(*this, OutputKey + ".title", New, &HYSocialSource::updateNameFallback));
    observations_.push_back(
        observeOnMain(*this, OutputKey + ".settings.selectedStreamingService", New, &HYSocialSource::followOutput));
    NMAccountManager& manager = NMAccountManager::shared();
    observations_.push_back(observeOnMain(manager, manager.accounts.name(), New, &HYSocialSource::accountsDidChange));
}

// Undo may keep a source that has left its show; its service must not go on.
void HYSocialSource::cleanup() {
    observations_.clear();
    breakTimer_.cancel();
    streamingServiceKVO_.clear();
    streamingServiceBroadcastKVO_.reset();
    if (const auto current = service(); current && current->configuration()) {
        initialProperties_ = dictionaryRepresentation();
        service = nullptr;
    }
    HYSource::cleanup();
}

Token HYSocialSource::observeOnMain(Object& object, const QString& keyPath, ObserveOptions options,
                                    void (HYSocialSource::*then)()) {
    return object.observe(this, keyPath, options, [this, then](const Change&) {
        dispatch_async_to_main_if_needed([self = refOf(this), then] {
            if (!self->isCleanedUp()) (*self.*then)();
        });
    });
}

// ---- Its service

void HYSocialSource::setAccount(const Ref<NMAccount>& account) {
    const auto before = service();
    const auto youTube = std::dynamic_pointer_cast<NMYoutubeAccount>(account);
    if (before ? before->account == account : !youTube) return;
    const auto made = youTube ? make<HYSocialSourceServiceYouTube>(youTube) : nullptr;
    if (made) {
        made->delegate = weakOf(this);
        made->tallyState = tallyState();
        statusToken_ = made->targetStatus.observe(
            this,
            [this, own = made.get()](auto status) {
                using Status = HYSocialSourceServiceYouTube::ServiceTargetStatus;
                const bool isWrong = status == Status::notFound || status == Status::noPermission;
                troubles->tell("target",
                               {.text = isWrong ? own->statusText() : QString(), .weight = Trouble::Weight::Error});
            },
            New | Initial);
        signInToken_ = account->isTokenValid.observe(this, [this](bool) { tellOfAccount(); });
    } else {
        statusToken_.reset();
        signInToken_.reset();
        troubles->withdraw("target");
    }
    forgetStoredAccount();
    service = made;
    tellOfAccount();
    updateNameFallback();
    updateImages();
}

void HYSocialSource::forgetAccount() {
    setAccount(nullptr);
    forgetStoredAccount();
    tellOfAccount();
}

void HYSocialSource::forgetStoredAccount() {
    QVariantMap waiting = initialProperties_;
    waiting.remove(AccountKey);
    waiting.remove(ConfigurationKey);
    initialProperties_ = waiting;
}

void HYSocialSource::tellOfAccount() {
    const auto current = service();
    const bool isChosen = current || mapValue(initialProperties_().value(AccountKey));
    // An output tells of its own.
    troubles->tell("account",
                   isChosen && !output() ? troubleWithAccount(current ? current->account : nullptr) : Trouble());
}

// Signing in to YouTube again means removing the account and adding another one of its name.
void HYSocialSource::accountsDidChange() {
    if (output()) return; // which looks after its account
    if (const auto current = service()) {
        if (NMAccountManager::shared().accountExists(current->account)) return;
        const QVariantMap chosen = dictionaryRepresentation();
        setAccount(nullptr);
        initialProperties_ = chosen;
    }
    updateOutputdestinationFromInitialProperties();
}

QVariantMap HYSocialSource::data() const {
    const auto current = service();
    const QVariantMap known = current ? current->data() : QVariantMap();
    return known.isEmpty() ? known : QVariantMap{{current->hyProtocolSocialServiceKey, known}};
}

QString HYSocialSource::summaryLine() const {
    const auto current = service();
    return current ? current->summary() : QStringLiteral("Unknown");
}

QStringList HYSocialSource::keyPathsAffecting(const QString& key) const {
    if (key == u"summaryLine") return {service.name()};
    if (key == u"isAvailableForUse") return {service.name(), OutputKey};
    return HYSource::keyPathsAffecting(key);
}

void HYSocialSource::socialSourceServiceDidReceiveComments(const QList<Ref<HYComment>>& comments) {
    const auto owner = show();
    if (const auto store = owner ? owner->attachment<CommentStore>() : nullptr) store->addComments(comments);
}

void HYSocialSource::socialSourceServiceDidTakeBackComments(std::function<bool(const HYComment&)> which) {
    const auto owner = show();
    if (const auto store = owner ? owner->attachment<CommentStore>() : nullptr) store->removeComments(std::move(which));
}

void HYSocialSource::socialSourceServiceDidChangeSummary(HYSocialSourceService&) {
    willChangeValueForKey("summaryLine");
    didChangeValueForKey("summaryLine");
}

void HYSocialSource::updateNameFallback() {
    const auto followed = output();
    if (!followed) {
        const auto current = service();
        return nameFallback.set(current ? current->name() : QStringLiteral("Social Media"));
    }
    QString text = followed->title();
    if (const auto account = streamingAccountOf(followed)) {
        const QString user = account->userName();
        text += " (" + account->serviceName() + " - " + (user.isNull() ? QStringLiteral("(user name)") : user) + ')';
    }
    nameFallback = text;
}

void HYSocialSource::updateImages() {
    const auto current = service();
    const QIcon icon =
        current ? current->icon : numberedImage(std::nullopt, HYSocialSourceType, HYImageRepositoryPurpose);
    sourceRepositoryIcon = icon;
    layerSettingIcon = imageByResizingToSize(icon, menuItemSize);
    const QImage picture = current ? bitmapOf(current->account->serviceImage()) : QImage();
    if (!picture.isNull() || unfilteredVideoFrame())
        setVideoFrameAndApplyFilter(picture.isNull() ? nullptr : std::make_shared<NMNSImageFrame>(picture));
}

// ---- Following an output

void HYSocialSource::setRepresentedOutputDestination(const Output& followed) {
    setAccount(streamingAccountOf(followed)); // first: from here on the main thread looks after it
    representedOutputDestination = followed;
}

void HYSocialSource::followOutput() {
    streamingServiceKVO_.clear();
    streamingServiceBroadcastKVO_.reset();
    const auto followed = output();
    const auto account = streamingAccountOf(followed);
    setAccount(account);
    updateNameFallback();
    const auto current = service();
    if (!current) return;
    using Facebook = HYSocialSourceServiceFacebook::Configuration;
    if (account->serviceType() == NMWebServiceProvider::facebook)
        current->start(std::make_shared<Facebook>(Facebook::liveCommentsAndReactions, QUuid(followed->uuid())));
    else if (const auto streaming = streamingServiceOf(followed); streaming->hasKey(BroadcastKey)) {
        hasStreamed_ = streaming->streaming;
        const auto follow = [&](const QString& key, ObserveOptions options, void (HYSocialSource::*then)()) {
            streamingServiceKVO_.push_back(observeOnMain(*streaming, key, options, then));
        };
        follow("streaming", New, &HYSocialSource::streamingDidChange);
        follow("receiveComments", New, &HYSocialSource::broadcastStatusDidChange);
        follow(BroadcastKey, New | Initial, &HYSocialSource::followBroadcast);
    }
}

void HYSocialSource::streamingDidChange() {
    hasStreamed_ = true;
    breakTimer_ = Timer::once(Queue::main(), longestBreak, [weak = weakOf(this)] {
        const auto self = weak.lock();
        const auto streaming = self ? streamingServiceOf(self->output()) : nullptr;
        if (!streaming) return;
        self->hasStreamed_ = streaming->streaming;
        self->broadcastStatusDidChange();
    });
    broadcastStatusDidChange();
}

void HYSocialSource::followBroadcast() {
    const auto streaming = streamingServiceOf(output());
    const auto broadcast = broadcastOf(streaming);
    if (broadcast)
        streamingServiceBroadcastKVO_ =
            observeOnMain(*broadcast, "status", New | Initial, &HYSocialSource::broadcastStatusDidChange);
    else if (!streaming || !streaming->streaming()) // else YouTube's list only lacks it for a moment
        broadcastStatusDidChange();
}

void HYSocialSource::broadcastStatusDidChange() {
    using YouTube = HYSocialSourceServiceYouTube;
    static const QStringList withChat{"live", "liveStarting", "testing", "testStarting"};
    const auto current = service();
    const auto streaming = streamingServiceOf(output());
    const auto broadcast = broadcastOf(streaming);
    if (!current) return;
    const bool isWanted =
        broadcast && !broadcast->liveChatID.isNull() && !broadcast->title.isNull() &&
        withChat.contains(broadcast->status()) &&
        (!hideFromSourceRepository() || (hasStreamed_ && streaming->valueForKey("receiveComments").toBool()));
    if (!isWanted) return current->start(nullptr);
    current->start(std::make_shared<YouTube::Configuration>(
        YouTube::ContentType::liveChat,
        YouTube::Resource{YouTube::Resource::liveChat, broadcast->liveChatID, broadcast->title}));
}

// ---- Saving

Result<void> HYSocialSource::setupWithProperties(const QVariantMap& properties) {
    if (const auto result = HYSource::setupWithProperties(properties); !result) return result;
    initialProperties_ = properties;
    updateOutputdestinationFromInitialProperties();
    return {};
}

void HYSocialSource::updateOutputdestinationFromInitialProperties() {
    const QVariantMap stored = initialProperties_;
    const auto owner = show();
    const auto outputs = owner && stored.contains(OutputKey) ? owner->outputDestinationManager : nullptr;
    const auto followed = std::dynamic_pointer_cast<HYStreamWriterOutputDestination>(
        outputs ? outputs->outputDestinationForUUID(stored[OutputKey].toString()) : nullptr);
    if (const auto account = followed ? streamingAccountOf(followed) : storedAccount(stored[AccountKey].toMap()))
        setAccount(account);
    if (const auto current = service(); current && !stored.contains(OutputKey) && mapValue(stored[ConfigurationKey]))
        current->restore(stored[ConfigurationKey].toMap());
    if (followed && followed != output()) setRepresentedOutputDestination(followed);
    tellOfAccount();
}

QVariantMap HYSocialSource::dictionaryRepresentation() const {
    QVariantMap dictionary = HYSource::dictionaryRepresentation();
    const QVariantMap waiting = initialProperties_;
    for (const QString& key : {AccountKey, ConfigurationKey, OutputKey})
        if (waiting.contains(key)) dictionary[key] = waiting[key];
    if (const auto followed = output()) dictionary[OutputKey] = followed->uuid();
    const auto current = service();
    if (!current) return dictionary;
    if (const QString user = current->account->userName(); !user.isNull())
        dictionary[AccountKey] = QVariantMap{{"accountType", current->account->serviceName()},
                                             {"accountUsername", user},
                                             {"accountUUID", current->account->uuidString()}};
    // That of an output comes and goes with its broadcast, and is told anew.
    if (const QVariantMap configuration = current->dictionaryRepresentation(); !configuration.isEmpty() && !output())
        dictionary[ConfigurationKey] = configuration;
    return dictionary;
}

} // namespace vela
