#include "app/kinds/streaming/platforms/PlatformStreamingService.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/core/outputs/HYOutputDestinationError.h"
#include "app/kinds/streaming/services/AccountTrouble.h"
#include "libs/accounts/NMAccount.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/services/NMNetworkService.h"
#include "libs/accounts/web/Printable.h"
#include "libs/social/errors/SocialErrors.h"
#include "platform/net/HttpTransfer.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QEvent>
#include <thread>

namespace vela {

namespace {

constexpr int mostLooks = 6;

int openTurns = 0; // of all services

// A request that is still on its way when the process ends would leave its broadcast open. Its answer comes by the main
// queue. Nothing else is served, as the display may have gone, and whoever looks there would end the process.
void waitForTurns() {
    const QDeadlineTimer deadline(std::chrono::seconds(10));
    while (openTurns > 0 && !deadline.hasExpired()) {
        QCoreApplication::sendPostedEvents(nullptr, QEvent::User);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

const bool provided = LaunchSteps::provide("EndBroadcasts", waitForTurns);

QString placed(const QString& line, const std::source_location& place) {
    return QString(place.file_name()).section('/', -1) + ':' + QString::number(place.line()) + ' ' + line;
}

// The platform names them for each stream, perhaps with the key, and the user has not chosen them.
QVariantMap withoutAddresses(QVariantMap dictionary) {
    const QString key = QStringLiteral("streamServiceSettingsTechnicalData");
    QVariantMap technicalData = dictionary[key].toMap();
    for (const char* address : {"server", "broadcastServer", "username"}) technicalData[address] = "";
    dictionary[key] = technicalData;
    return dictionary;
}

} // namespace

PlatformStreamingService::PlatformStreamingService(Ref<NMAccount> account, Kind kind)
    : HYStreamingService(std::move(account)), kind_(std::move(kind)) {}

void PlatformStreamingService::setup() {
    HYStreamingService::setup();
    streamRTMPSettings->leaveUndoToOwner(
        {"ingestServerUrlString", "broadcastServerUrlString", "streamKey", "username"});
    streamingToken_ = streaming.observe(this, [this](bool isOn) { hasRun_ |= isOn; });
    if (!account) return;
    accountsToken_ = NMAccountManager::shared().accounts.observe(this, [this](auto&) { accountsDidChange(); });
    signInToken_ = account->isTokenValid.observe(this, [this](bool) { accountsDidChange(); });
}

// With the last account of a platform `enabled` goes, also for an output whose settings are not shown. An account that
// is no longer signed in is why the user's choice can't be found.
void PlatformStreamingService::accountsDidChange() {
    soon([this] {
        willChangeValueForKey("readyForStreaming");
        didChangeValueForKey("readyForStreaming");
    });
}

void PlatformStreamingService::cleanup() {
    isCleanedUp_ = true;
    accountToken_.reset();
    dispatch_async_to_main_if_needed([self = refOf(this)] {
        // The output ends what was on air, behind the last pictures.
        if (self->isStarted_ && !self->hasRun_) self->endStreamWithPendingReconnect(false, [](const Error&) {});
    });
    HYStreamingService::cleanup();
}

QString PlatformStreamingService::identifier() const {
    const QString unique = uniqueStreamingIdentifierWithAccount();
    return unique.isEmpty() ? "com.nemba.velaCast.streaming." + kind_.word : unique;
}

Trouble PlatformStreamingService::missing() const {
    const Trouble trouble = !enabled() ? troubleWithAccount(nullptr, name())
                            : account  ? troubleWithAccount(account)
                                       : Trouble();
    if (!trouble.text.isEmpty()) return trouble;
    if (readyForStreaming()) return {};
    const QString title = chosenTitle, reason = obstacle;
    if (title.isEmpty())
        return {.text = reason.isEmpty() ? "Nothing is chosen to stream to" : reason, .weight = Trouble::Weight::Note};
    if (!reason.isEmpty()) return {.text = QStringLiteral("Can't find “%1”. %2").arg(title, reason)};
    const bool isLooking = loading();
    return {.text = QStringLiteral(u"%1 “%2”").arg(isLooking ? "Looking for" : "Can't find", title),
            .weight = isLooking ? Trouble::Weight::Note : Trouble::Weight::Warning};
}

// A platform that is not set up on this computer is never asked.
bool PlatformStreamingService::awaitsAnswer() const {
    return enabled() && account->isServiceSetUp() && lacksAnswer();
}

// With the first look still on its way it may be there, too. And the network may have gone since it was found.
bool PlatformStreamingService::lacksAnswer() const {
    if (isStarted_ && hasReachedNobody(failure_)) return true;
    const bool isSought = !readyForStreaming() && !chosenTitle().isEmpty();
    return isSought && (looks_ > 0 ? isSilent_ : !accessToken().isEmpty());
}

QStringList PlatformStreamingService::keyPathsAffecting(const QString& key) const {
    if (key == "missing") return {"readyForStreaming", "chosenTitle", "obstacle", "loading"};
    return HYStreamingService::keyPathsAffecting(key);
}

void PlatformStreamingService::rememberChoice(const QString& title, const QString& identifier) {
    chosenTitle = title.isEmpty() ? identifier : title;
    obstacle = QString(); // was about another choice
    misses_ = 0;
}

void PlatformStreamingService::didLook(const Error& error, bool isOutage, Block again) {
    obstacle = !error     ? QString()
               : isOutage ? name() + " does not answer"
                          : name() + " says: " + error.localizedDescription();
    const bool isMissing = !readyForStreaming() && !chosenTitle().isEmpty();
    misses_ = isMissing ? misses_ + 1 : 0;
    ++looks_;
    isSilent_ = isOutage;
    if (!isOutage && (!isMissing || misses_ > mostLooks)) return;
    // Nobody waits where nothing is missing, but viewers do for what was started.
    const int doublings = isMissing ? std::min(misses_, isStarted_ ? 3 : mostLooks) - 1 : mostLooks - 1;
    Queue::main().after(firstPause * (1 << doublings), [weak = weakOf(this), again, looks = looks_] {
        const auto self = weak.lock();
        if (self && !self->isCleanedUp_ && self->looks_ == looks) again();
    });
}

void PlatformStreamingService::giveUpLooking(const QString& reason) {
    misses_ = mostLooks + 1;
    ++looks_;
    obstacle = reason;
}

QVariantMap PlatformStreamingService::dictionaryRepresentation() const {
    return withoutAddresses(HYStreamingService::dictionaryRepresentation());
}

void PlatformStreamingService::restoreWithDictionary(const QVariantMap& dictionary) {
    HYStreamingService::restoreWithDictionary(dictionary);
    streamRTMPSettings->restorePropertyValuesToDefaultValues(); // a key in it would be added to the platform's address
}

QVariantMap PlatformStreamingService::privacySensitiveDictionaryRepresentation() const {
    return withoutAddresses(HYStreamingService::privacySensitiveDictionaryRepresentation());
}

void PlatformStreamingService::prepareForStreamingAutomaticReconnect(bool isReconnect, Ended done) {
    isStarted_ = true;
    takeTurn([this, isReconnect, done] {
        isPreparing_ = true;
        failure_ = {};
        if (!isReconnect) hasRun_ = false;
        prepare(isReconnect, [self = refOf(this), done](bool isPrepared) {
            self->isPreparing_ = false;
            const Error unknown = HYOutputDestinationError::errorWithCode(HYOutputDestinationError::NoURL);
            done(isPrepared ? Error() : self->failure_ ? self->failure_ : unknown);
            self->finishTurn();
        });
    });
}

void PlatformStreamingService::endStreamWithPendingReconnect(bool isReconnectPending, Ended done) {
    isStarted_ = isReconnectPending;
    takeTurn([this, isReconnectPending, done] {
        hasAlerted_ = false;
        logged_.clear();
        const Ended ended = [self = refOf(this), done](const Error& error) {
            done(error);
            self->finishTurn();
        };
        if (!isReconnectPending) return end(ended);
        pause();
        ended({});
    });
}

void PlatformStreamingService::takeTurn(Block work) {
    ++openTurns;
    turns_.append(work);
    if (turns_.size() == 1) work();
}

void PlatformStreamingService::finishTurn() {
    --openTurns;
    turns_.removeFirst();
    if (const Block next = turns_.value(0)) next();
}

void PlatformStreamingService::soon(Block work) {
    Queue::main().async([weak = weakOf(this), work = std::move(work)] {
        if (const auto self = weak.lock(); self && !self->isCleanedUp_) work();
    });
}

void PlatformStreamingService::followAccount(Block handler) {
    if (!account) return;
    soon(handler);
    accountToken_ =
        NotificationCenter::shared().observe(this, traitsOf(account->serviceType()).accountDidChangeNotificationString,
                                             nullptr, [this, handler](Notification&) { soon(handler); });
}

QString PlatformStreamingService::accessToken() const {
    return account ? account->accessToken() : QString();
}

bool PlatformStreamingService::mayAlert() {
    if (!isPreparing_) return misses_ == 0;
    return !std::exchange(hasAlerted_, true);
}

void PlatformStreamingService::log(const QString& line, Place place) {
    if (isPreparing_ && logged_.contains(line)) return;
    if (isPreparing_) logged_.insert(line);
    velaLog(LogStreaming, 1, placed(line, place));
}

void PlatformStreamingService::logProgress(const QString& line, Place place) const {
    velaLog(LogStreaming, 3, placed(line, place));
}

void PlatformStreamingService::report(const Error& error) {
    if (isPreparing_) failure_ = error;
    // Without the user info, where the part of an answer that had arrived may stand.
    if (error && !(isPreparing_ && hasAlerted_))
        HYDiagnostics::shared().reportError(
            Error::describing(error.domain(), error.code(), error.localizedDescription()));
}

void PlatformStreamingService::tellFailure(const QString& service, const QString& doing, const QString& line,
                                           const Error& error, Place place) {
    log(line + ": " + error.localizedDescription(), place);
    report(error);
    if (!mayAlert()) return;
    const QString message = QStringLiteral("The %1 streaming service has encountered an error while %2. (Code %3: %4)")
                                .arg(service, doing, QString::number(error.code()), error.localizedDescription());
    const QString advice = error.localizedRecoverySuggestion();
    advice.isEmpty() ? showAlertWith(message) : showAlertWith(message, advice);
}

void PlatformStreamingService::tellRefusal(const QString& what, const Refusal& refusal, Place place) {
    const QString message = name() + " has refused " + what;
    log(message + ": " + printable(refusal.text), place);
    if (isPreparing_)
        failure_ = Error::describing(HYOutputDestinationError::domain, HYOutputDestinationError::NoURL, refusal.text);
    if (mayAlert()) showAlertWith(message, refusal.explanation(account->serviceType()));
}

void PlatformStreamingService::noteRefusal(const QString& what, const Refusal& refusal, Place place) {
    log(name() + " has refused " + what + ": " + printable(refusal.text), place);
    const bool isOutage = refusal.status >= 500; // the output tells of it, and looks again by itself
    if (refusal.status != 401 && !isOutage) account->networkService()->reportRefusal(refusal, place);
}

void PlatformStreamingService::noteRefusal(const QString& what, const Error& error, Place place) {
    const int status = isExpiredTokenError(error) ? 401 : statusCodeOf(error).value_or(0);
    const auto refusal = Refusal::in(errorResponseOf(error).value_or(QVariantMap()), status);
    if (refusal) noteRefusal(what, *refusal, place);
}

} // namespace vela
