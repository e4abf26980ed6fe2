#include "app/kinds/streaming/services/HYStreamingService.h"

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "app/core/outputs/HYOutputDestinationSettings.h"
#include "app/core/show/Show.h"
#include "app/core/undo/DocumentUndo.h"
#include "app/core/undo/HYUndoManager.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/networking/SupportAdvice.h"
#include "platform/data/Json.h"
#include "platform/data/Secrets.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Alert.h"

#include <QCryptographicHash>
#include <QSet>
#include <QUuid>

namespace vela {

namespace {

const QString technicalDataKey = QStringLiteral("streamServiceSettingsTechnicalData");
const QString sealedSecretsKey = QStringLiteral("sealedSecrets");

const QString keySecret = QStringLiteral("streamServicesStreamKey");
const QString passwordSecret = QStringLiteral("streamServicesPassword");
const QString serverSecret = QStringLiteral("streamServicesServer"); // an address with a secret in it

QVariantMap merged(QVariantMap first, const QVariantMap& second) {
    first.insert(second);
    return first;
}

// Each output has services of its own, and all of them may meet the same failure.
void showSoon(
    Alert alert, std::function<void(int)> answered = [](int) {}) {
    Queue::main().async([alert, answered]() mutable {
        static QSet<QString> open; // their texts
        const QString texts = alert.messageText + '\n' + alert.informativeText;
        if (open.contains(texts)) return;
        open.insert(texts);
        alert.beginSheet(nullptr, [texts, answered](int response, bool) {
            open.remove(texts);
            answered(response);
        });
    });
}

} // namespace

HYStreamingService::HYStreamingService(Ref<NMAccount> account) : account(std::move(account)) {
    uuidString.storeSilently(QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper());
}

void HYStreamingService::cleanup() {
    streamAdvancedSettings->cleanup();
    streamRTMPSettings->removeKVOObservers();
    if (const auto undoManager = streamRTMPSettings->undoManager())
        undoManager->removeAllActions(streamRTMPSettings().get());
    setDelegate(nullptr);
}

void HYStreamingService::setDelegate(const HYOutputDestinationContextProvider* delegate) {
    streamRTMPSettings->setDelegate(delegate);
    streamAdvancedSettings->setDelegate(delegate);
}

bool HYStreamingService::enabled() const {
    return account && NMAccountManager::shared().activeAccountsFor(account->serviceType());
}

QString HYStreamingService::streamingServiceAccountName() const {
    const QString userName = account ? account->userName() : QString();
    if (userName.isEmpty()) return name();
    const QString label = name() + " - " + userName, id = account->identifier;
    return hasNamesake() && !id.isEmpty() ? label + " ( " + id.left(8) + " )" : label;
}

bool HYStreamingService::hasNamesake() const {
    return account && NMAccountManager::shared().accountsForName(account->userName, account->serviceName()).size() > 1;
}

static Reach reachOfAccount(const QString& nameOrID) {
    return {QStringLiteral("Stream to your account"), nameOrID};
}

QList<Reach> HYStreamingService::reachesOfAccount() const {
    return {isAccountNamed ? reachOfAccount(streamingServiceAccountName()) : Reach::harmless()};
}

QString HYStreamingService::uniqueStreamingIdentifierWithAccount() const {
    if (!account || account->userName().isEmpty()) return {};
    return "com.nemba.velaCast.streaming." + account->serviceName().toLower() + '.' + account->userName();
}

QString HYStreamingService::defaultStreamTitle() const {
    const auto context = streamRTMPSettings->context();
    if (!context || context->showTitle().isEmpty()) return QStringLiteral("Untitled");
    const QString title = context->showTitle(), album = context->showAlbum();
    return album.isEmpty() ? title : QStringLiteral("%1 – %2").arg(title, album);
}

QString HYStreamingService::ensureRTMPS(const QString& url) {
    QUrl secure(url);
    if (!secure.isValid() || secure.scheme() != "rtmp") return url;
    secure.setScheme("rtmps");
    secure.setPort(443);
    return secure.toString();
}

QVariantMap HYStreamingService::dictionaryRepresentation() const {
    QVariantMap dictionary{{technicalDataKey, merged(streamRTMPSettings->dictionaryRepresentation(),
                                                     streamAdvancedSettings->dictionaryRepresentation())},
                           {uuidKey, uuidString()},
                           {"submitPublicURL", submitPublicURL()}};
    if (account) dictionary[accountUUIDKey] = account->uuidString();
    if (account && !account->identifier().isEmpty()) dictionary[accountUserKey] = account->identifier();
    if (isAccountNamed)
        dictionary[accountIsNamedKey] = true;
    else if (account) // who adds it again gets another one, which the show doesn't know
        Reach::allow({reachOfAccount(account->uuidString())});
    if (!isSetByUser()) return dictionary;
    dictionary[sealedSecretsKey] = sealedSecrets_.seal(secrets(), serverWithoutSecrets());
    dictionary[technicalDataKey] = merged(dictionary[technicalDataKey].toMap(), {{"server", serverWithoutSecrets()}});
    return dictionary;
}

QVariantMap HYStreamingService::privacySensitiveDictionaryRepresentation() const {
    return {{technicalDataKey, merged(streamRTMPSettings->privacySensitiveDictionaryRepresentation(),
                                      streamAdvancedSettings->privacySensitiveDictionaryRepresentation())},
            {uuidKey, uuidString()}};
}

void HYStreamingService::restoreWithDictionary(const QVariantMap& dictionary) {
    const QVariantMap technicalData =
        mapValue(dictionary[technicalDataKey]).value_or(mapValue(dictionary["settings"]).value_or(QVariantMap()));
    if (const auto stored = stringValue(dictionary[uuidKey])) uuidString = *stored;
    if (const auto stored = boolValue(dictionary["submitPublicURL"])) submitPublicURL = *stored;
    streamRTMPSettings->restorePropertyValuesToDefaultValues();
    streamRTMPSettings->restoreWithDictionary(technicalData);
    streamAdvancedSettings->restoreWithDictionary(technicalData);
    if (!isSetByUser()) return;
    storedServer_ = streamRTMPSettings->ingestServerUrlString;
    openSecrets(stringValue(dictionary[sealedSecretsKey]).value_or(QString()));
}

QVariantMap HYStreamingService::secrets() const {
    const auto settings = streamRTMPSettings();
    const QString server = settings->ingestServerUrlString;
    return {{keySecret, settings->streamKey()},
            {passwordSecret, settings->password()},
            {serverSecret, server == serverWithoutSecrets() ? QString() : server}};
}

QString HYStreamingService::addressDigest() const {
    const QString server = serverWithoutSecrets();
    const QVariantList address{server, streamRTMPSettings->username(), sealedSecrets_.seal(secrets(), server)};
    const QByteArray json = writeJson(address).valueOr({});
    return QString::fromLatin1(QCryptographicHash::hash(json, QCryptographicHash::Sha256).toHex().left(16));
}

// What was stored has none, even if its end looks like a key: the real one may be what could not be read.
QString HYStreamingService::serverWithoutSecrets() const {
    const bool isAsStored = sealedSecrets_.obstacle() && streamRTMPSettings->ingestServerUrlString == storedServer_;
    const QString server = isAsStored ? storedServer_ : streamRTMPSettings->ingestServerWithoutSecrets();
    return server.isNull() ? QString("") : server;
}

void HYStreamingService::openSecrets(const QString& sealed) {
    secretsTokens_.clear();
    const auto settings = streamRTMPSettings();
    const QVariantMap secrets = sealedSecrets_.open(sealed, storedServer_);
    if (settings->streamKey().isEmpty()) settings->streamKey = secrets[keySecret].toString();
    settings->password = secrets[passwordSecret].toString();
    if (const QString whole = secrets[serverSecret].toString(); !whole.isEmpty()) {
        settings->ingestServerUrlString = whole;
        // What was locked may have another server's address in it, or one whose end was taken for a key meanwhile.
        if (!(settings->ingestServerWithoutSecrets() + '/').startsWith(storedServer_ + '/'))
            settings->ingestServerUrlString = storedServer_;
    }
    missingSecrets = sealedSecrets_.obstacle();
    if (sealedSecrets_.obstacle()) followMissingSecrets();
}

void HYStreamingService::followMissingSecrets() {
    const auto settings = streamRTMPSettings();
    if (sealedSecrets_.isLocked())
        return secretsTokens_.push_back(NotificationCenter::shared().observe(
            this, SecretsDidOpenNotification, nullptr, [this](Notification&) { openLockedSecrets(); }, Queue::main()));
    const auto forget = [this](const QString&) { missingSecrets = Error(); };
    secretsTokens_.push_back(settings->ingestServerUrlString.observe(this, forget));
    secretsTokens_.push_back(settings->streamKey.observe(this, forget));
    secretsTokens_.push_back(settings->password.observe(this, forget));
}

// What was typed meanwhile stays; the rest goes with the server, also with another, as it does when nothing is locked.
void HYStreamingService::openLockedSecrets() {
    const auto context = streamRTMPSettings->context();
    const auto show = context ? context->document() : nullptr;
    const auto noUndo = show ? std::make_unique<UndoDisabled>(show->undo) : nullptr;
    const bool isHeldBack = std::ranges::any_of(reaches(), [&](const Reach& each) { return each.isHeldBack(show); });
    const QString server = serverWithoutSecrets(), sealed = sealedSecrets_.seal(secrets(), server);
    storedServer_ = server;
    openSecrets(sealed);
    for (const Reach& reach : reaches()) // what has joined may make another address of it
        isHeldBack ? reach.wasRead(show) : reach.wasEntered(show);
}

void HYStreamingService::dropLockedSecrets() {
    if (sealedSecrets_.isLocked()) exchangeSecrets({}, {});
}

void HYStreamingService::exchangeSecrets(const SealedTexts& sealed, const QString& server) {
    if (const auto undo = streamRTMPSettings->undoManager())
        undo->registerUndo(refOf(this), [before = sealedSecrets_, serverBefore = storedServer_](
                                            HYStreamingService& self) { self.exchangeSecrets(before, serverBefore); });
    secretsTokens_.clear();
    sealedSecrets_ = sealed;
    storedServer_ = server;
    missingSecrets = Error();
    if (sealed.isLocked()) openLockedSecrets(); // the key ring may be open by now
}

void HYStreamingService::countLoading(int change) {
    Queue::main().async([self = refOf(this), change] { self->loadingCount = self->loadingCount() + change; });
}

void HYStreamingService::showAlertWith(const QString& message) {
    const QString advice = "Please make sure that your accounts are set up correctly and try again." +
                           supportAdvice(" If the problem persists, please contact %1.");
    showSoon(Alert(message, advice, {"Cancel", "Show Accounts"}), [](int response) {
        if (response == Alert::SecondButton) selectPrefPane("HYPrefsAccounts");
    });
}

void HYStreamingService::showAlertWith(const QString& message, const QString& description) {
    showSoon(Alert(message, description));
}

void HYStreamingService::showAlertForError(const Error& error) {
    showSoon(Alert::forError(error));
}

Trouble HYStreamingService::missing() const {
    if (readyForStreaming()) return {};
    return {.text = HYOutputDestinationSettings::notSetUp, .weight = Trouble::Weight::Note};
}

bool HYStreamingService::hasKey(const QString& key) const {
    return key == "readyForStreaming" || key == "missing" || Object::hasKey(key);
}

QVariant HYStreamingService::valueForUndefinedKey(const QString& key) const {
    if (key == "missing") return missing().text;
    return key == "readyForStreaming" ? readyForStreaming() : Object::valueForUndefinedKey(key);
}

QStringList HYStreamingService::keyPathsAffecting(const QString& key) const {
    if (key == "missing") return {"readyForStreaming"};
    return Object::keyPathsAffecting(key);
}

} // namespace vela
