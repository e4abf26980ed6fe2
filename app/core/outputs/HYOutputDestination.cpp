#include "app/core/outputs/HYOutputDestination.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

namespace {

QString textOf(const QUuid& uuid) {
    return uuid.toString(QUuid::WithoutBraces).toUpper();
}

bool isValidTitle(const QString& title) {
    return !title.trimmed().isEmpty();
}

} // namespace

HYOutputDestination::HYOutputDestination(const Ref<HYOutputDestinationContext>& context) : context_(context) {
    uuid_.storeSilently(textOf(QUuid::createUuid()));
}

void HYOutputDestination::setup() {
    settings = makeSettings();

    static const Fields undone{{.key = "title_backingStore", .undoName = "Rename Output Destination"}};
    tokens_ = undone.registerUndo(*this, [context = context_] { return context->undoManager(); });
    const auto follow = [this](const char* key, void (HYOutputDestination::*update)()) {
        tokens_.push_back(observe(this, key, [this, update](const Change&) {
            dispatch_async_to_main_if_needed([weak = weakOf(this), update] {
                if (const auto self = weak.lock()) (*self.*update)();
            });
        }));
    };
    follow("isReadyToGoLive", &HYOutputDestination::updateLiveState);
    follow("summaryText", &HYOutputDestination::tellWhatIsMissing);
    tokens_.push_back(Reach::observe(this, [this](const QList<Reach>& allowed) {
        const auto isAllowed = [&](const Reach& reach) { return allowed.contains(reach); };
        const auto show = context_->document();
        const bool isOpening = show && show->documentIsOpening(); // it is restored when that has ended
        if (wasLiveWhenSaved_ && !isOpening && std::ranges::any_of(reaches(), isAllowed)) restoreActivity();
    }));
    // What the user sets after a failure may have mended it.
    const auto before = std::make_shared<QVariantMap>(settings->apiRepresentation());
    tokens_.push_back(observe(this, "summaryText", [weak = weakOf(this), before](const Change&) {
        dispatch_async_to_main_if_needed([weak, before] {
            const auto self = weak.lock();
            if (!self || self->isCleanedUp()) return;
            const QVariantMap now = self->settings->apiRepresentation();
            if (std::exchange(*before, now) == now || self->isActive()) return;
            for (const QString& subject : {failure, notice}) self->troubles->tell(subject, {});
        });
    }));
}

void HYOutputDestination::joinShow() {
    requireMainThread();
    if (isCleanedUp_ || isInShow_.exchange(true)) return;
    didJoinShow();
    const auto appearOnceItRuns = [this](bool isOpening) {
        if (!isOpening) appear();
    };
    if (const auto show = context_->document())
        opening_ = show->documentIsOpening.observe(this, appearOnceItRuns, New | Initial);
    updateLiveState();
}

void HYOutputDestination::leaveShow() {
    requireMainThread();
    if (!isInShow_.exchange(false)) return;
    opening_.reset();
    if (isActive()) stop();
    willLeaveShow();
}

void HYOutputDestination::cleanup() {
    requireMainThread();
    if (isCleanedUp_.exchange(true)) return;
    leaveShow();
    willCleanUp();
    tokens_.clear();
    if (const auto own = settings()) own->cleanup();
}

const HYOutputDestinationTemplate& HYOutputDestination::kind() const {
    const auto* record = HYOutputDestinationTemplate::of(*this);
    if (!record) throw Exception(QStringLiteral("UnknownOutputKind"), className() + " was never added");
    return *record;
}

QString HYOutputDestination::name() const {
    const QString typed = title_backingStore;
    return isValidTitle(typed) ? typed : defaultTitle();
}

QIcon HYOutputDestination::listIcon() const {
    return numberedImage(std::nullopt, kind().iconType, HYImageRepositoryPurpose);
}

QImage HYOutputDestination::icon() const {
    return listIcon().pixmap(64).toImage();
}

QString HYOutputDestination::description() const {
    return QStringLiteral("<%1 \"%2\">").arg(className(), name());
}

bool HYOutputDestination::isReady() const {
    const auto own = settings();
    return own && own->ready();
}

QString HYOutputDestination::summary() const {
    const auto own = settings();
    return own ? own->summary() : QString();
}

bool HYOutputDestination::shouldStartOnBatchStart() const {
    const auto own = settings();
    return own && own->startOnShowStart();
}

bool HYOutputDestination::shouldStopOnBatchEnd() const {
    const auto own = settings();
    return own && own->stopOnShowEnd();
}

QList<Reach> HYOutputDestination::reaches() const {
    const auto own = settings();
    return own ? own->reaches() : QList<Reach>();
}

QList<Reach> HYOutputDestination::storedReaches() const {
    const auto own = settings();
    return own ? reaches() + own->otherReaches() : reaches();
}

std::optional<Reach> HYOutputDestination::heldBack() const {
    for (const Reach& reach : reaches())
        if (reach.isHeldBack(context_->document())) return reach;
    return std::nullopt;
}

void HYOutputDestination::cameWithShow(const QVariantMap& record) const {
    const auto stored = writePropertyList(QVariantList{uuid(), record}, PropertyListFormat::Xml);
    for (const Reach& reach : storedReaches())
        reach.wasRead(context_->document(), QString::fromUtf8(stored.valueOr({})));
}

QVariantMap HYOutputDestination::dictionaryRepresentation() const {
    QVariantMap dictionary{{"uuid", uuid()},
                           {"type", kind().representedType},
                           {"typeIdentifier", typeIdentifier()},
                           {"DetailsViewIsDetached", false},
                           {"DetailsViewIsCollapsed", detailsViewIsCollapsed()}};
    if (isValidTitle(title_backingStore)) dictionary["title"] = title_backingStore();
    if (kind().resumes) dictionary["initiallyLive"] = isLive() || wasLiveWhenSaved_;
    const auto own = settings();
    if (!own) return dictionary;
    for (const Reach& reach : storedReaches()) reach.wasStored(context_->document());
    dictionary[kind().settingsKey] = own->dictionaryRepresentation();
    return dictionary;
}

void HYOutputDestination::restoreFromDictionaryRepresentation(const QVariantMap& dictionary) {
    requireMainThread();
    if (const QUuid stored(stringValue(dictionary["uuid"]).value_or(QString())); !stored.isNull())
        uuid_ = textOf(stored);
    if (const auto stored = stringValue(dictionary["title"])) title_backingStore = *stored;
    if (const auto stored = boolValue(dictionary["DetailsViewIsCollapsed"])) detailsViewIsCollapsed = *stored;
    wasLiveWhenSaved_ = kind().resumes && boolValue(dictionary["initiallyLive"]).value_or(false);
    const auto stored = mapValue(dictionary[kind().settingsKey]);
    if (stored && settings()) settings->restoreWithDictionary(*stored);
}

QVariantMap HYOutputDestination::dictionaryForDuplicate() const {
    QVariantMap dictionary = dictionaryRepresentation();
    for (const char* key : {"uuid", "initiallyLive"}) dictionary.remove(key);
    return dictionary;
}

QVariantMap HYOutputDestination::pasteboardPropertyList() const {
    return {{"outputDestinations", QVariantList{QVariantMap{{"uuid", uuid()}}}}};
}

void HYOutputDestination::restoreActivity() {
    requireMainThread();
    logEvent(QStringLiteral("Restored activity"));
    if (wasLiveWhenSaved_ && !isActive()) start();
    wasLiveWhenSaved_ = wasLiveWhenSaved_ && heldBack();
}

void HYOutputDestination::start() {
    if (!isActive())
        for (const QString& subject : {failure, notice}) troubles->withdraw(subject);
    begin();
}

bool HYOutputDestination::verifyStartConditions() {
    if (!isInShow_ || !isReadyToGoLive()) return false;
    const auto reach = heldBack();
    if (!reach) return true;
    log(HYLogEventLevel::error, QStringLiteral("This came with the show: %1").arg(reach->target),
        QStringLiteral("Allow it, and start again."));
    if (const auto show = context_->document()) NotificationCenter::shared().post(ReachWasRefused, show.get());
    return false;
}

void HYOutputDestination::updateLiveState() {
    liveState = runningState().value_or(isReady() ? HYLiveState::Preview : HYLiveState::Off);
    tellWhatIsMissing();
}

// One that runs tells by itself what it lacks.
void HYOutputDestination::tellWhatIsMissing() {
    const auto own = settings();
    troubles->tell("settings", own && isInShow_ && !isActive() ? own->missing() : Trouble());
}

void HYOutputDestination::log(HYLogEventLevel level, const QString& message, const QString& recoveryMessage,
                              const QString& lost) {
    const auto record = troubles();
    const bool isError = level == HYLogEventLevel::error;
    const QString subject = !lost.isEmpty() ? lost : isError ? failure : notice;
    make<HYLogEvent>(message, refOf(this), level, recoveryMessage, [=] { record->withdraw(subject); });
    if (level == HYLogEventLevel::event) return;
    record->tell(subject, {.text = message,
                           .weight = isError ? Trouble::Weight::Error : Trouble::Weight::Warning,
                           .advice = recoveryMessage,
                           .kind = recoveryMessage.isEmpty() ? Trouble::Kind::Event : Trouble::Kind::CallsForUser});
}

void HYOutputDestination::logError(const Error& error) {
    QString message = error.localizedDescription();
    if (const auto underlying = error.underlyingError())
        if (const QString more = underlying->localizedDescription(); !message.contains(more))
            message += QStringLiteral(" (%1)").arg(more);
    const QString suggestion = error.localizedRecoverySuggestion();
    logError(message, suggestion.isEmpty() ? errorRecoveryMessage() : suggestion);
}

void HYOutputDestination::didStart(const Error& error) {
    report(HYOutputDestinationDidStartNotification, error);
}

void HYOutputDestination::didStop(const Error& error) {
    troubles->withdraw(notice);
    report(HYOutputDestinationDidStopNotification, error);
}

void HYOutputDestination::report(const QString& notification, const Error& error) {
    QVariantMap userInfo;
    if (error) {
        userInfo["error"] = QVariant::fromValue(error);
        velaLog(LogGeneral, 1,
                QStringLiteral("ERROR: %1 from %2, %3:%4 ")
                    .arg(error.localizedDescription(), description(), notification)
                    .arg(__LINE__));
    }
    NotificationCenter::shared().post(notification, this, userInfo);
}

} // namespace vela
