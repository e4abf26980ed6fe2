#include "app/kinds/streaming/HYStreamWriterOutputDestinationSettings.h"

#include "app/core/show/Show.h"
#include "app/core/undo/DocumentUndo.h"
#include "app/kinds/streaming/services/AccountTrouble.h"
#include "app/kinds/streaming/services/HYStreamingServicesManager.h"
#include "libs/accounts/NMAccountManager.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

const QString servicesKey = QStringLiteral("editedStreamingServices");
const QString selectionKey = QStringLiteral("selectedStreamingServiceUuid");

// Saved a second time under names of their own, which go before those of all outputs.
const Fields& showStates() {
    static const Fields fields{{.key = "startOnShowStart", .storedKey = "startStreamOnShowStart"},
                               {.key = "stopOnShowEnd", .storedKey = "stopStreamOnShowEnd"}};
    return fields;
}

// Several accounts may have one name, and with it one identifier.
QString freeKey(const QVariantMap& records, const HYStreamingService& service) {
    const QString identifier = service.identifier();
    return records.contains(identifier) ? identifier + '/' + service.account->uuidString() : identifier;
}

// How surely a record was made for the service.
bool hasSameAccount(const QString& key, const QVariantMap& record, const HYStreamingService& service) {
    return service.account ? record[HYStreamingService::accountUUIDKey] == service.account->uuidString()
                           : key == service.identifier();
}
// An account that was added again is another one. The platform's own identifier tells namesakes apart.
bool hasSameUser(const QString& key, const QVariantMap& record, const HYStreamingService& service) {
    const QString accountID = record[HYStreamingService::accountUUIDKey].toString();
    if (!service.account || (key != service.identifier() && key != service.identifier() + '/' + accountID))
        return false;
    const QString user = record[HYStreamingService::accountUserKey].toString(), present = service.account->identifier;
    return user.isEmpty() || present.isEmpty() ? !service.hasNamesake() : user == present;
}

} // namespace

const Fields& HYStreamWriterOutputDestinationSettings::fields() const {
    static const Fields own{{.key = "shouldSelectedStreamingServiceAutomaticallyReconnect",
                             .storedKey = "automaticReconnect",
                             .undoName = Bundle::main().localizedString("UndoActionStreamSettingsAutomaticReconnect",
                                                                        "Change Automatic Reconnect")}};
    return own;
}

void HYStreamWriterOutputDestinationSettings::setup() {
    HYWriterOutputDestinationSettings::setup();
    selectionToken_ = selectedStreamingService.observe(this, [this](const auto&) { selectionDidChange(); });
    streamingServices = HYStreamingServicesManager::shared().fetchNewAvailableStreamingServices();
    for (const auto& service : streamingServices()) service->setDelegate(this);
    selectedStreamingService = streamingServices().value(0);
    restoreServices(streamingServices);
}

void HYStreamWriterOutputDestinationSettings::cleanup() {
    HYWriterOutputDestinationSettings::cleanup();
    selectionToken_.reset();
    for (const auto& service : streamingServices()) service->cleanup();
    streamingServices.clear();
}

void HYStreamWriterOutputDestinationSettings::selectionDidChange() {
    const auto service = selectedStreamingService();
    if (!service) return;
    choice_ = service->uuidString;
    service->setDelegate(this);
    service->streamAdvancedSettings->videoDataSettings->videoProvider = videoProvider();
}

void HYStreamWriterOutputDestinationSettings::updateStreamingServices() {
    const auto before = streamingServices();
    const auto now = HYStreamingServicesManager::shared().updateStreamingServicesFromGiven(before);
    const auto show = context()->document();
    if (now == before || !show) return;
    const UndoDisabled undoDisabled(show->undo);
    for (const auto& service : before)
        if (!now.contains(service) && hasRecord(*service))
            absentRecords_[freeKey(absentRecords_, *service)] = service->dictionaryRepresentation();
    streamingServices = now;
    if (!now.contains(selectedStreamingService())) selectedStreamingService = nullptr; // no other may take its place
    auto added = now;
    added.removeIf([&](const auto& service) { return before.contains(service); });
    restoreServices(added);
}

bool HYStreamWriterOutputDestinationSettings::ready() const {
    const auto service = selectedStreamingService();
    return service && service->readyForStreaming();
}

QString HYStreamWriterOutputDestinationSettings::summary() const {
    const auto service = selectedStreamingService();
    if (!service) return {};
    return service->streamingServiceAccountName() + ", " +
           service->streamAdvancedSettings->advancedStreamSettingsDescription();
}

Trouble HYStreamWriterOutputDestinationSettings::missing() const {
    const auto service = selectedStreamingService();
    return service ? service->missing() : troubleWithAccount(nullptr);
}

QList<Reach> HYStreamWriterOutputDestinationSettings::reaches() const {
    const auto service = selectedStreamingService();
    return service ? service->reaches() : QList<Reach>();
}

QList<Reach> HYStreamWriterOutputDestinationSettings::otherReaches() const {
    QList<Reach> others;
    for (const auto& service : streamingServices())
        if (service != selectedStreamingService()) others += service->reaches();
    return others;
}

QStringList HYStreamWriterOutputDestinationSettings::keyPathsAffecting(const QString& key) const {
    if (key == "ready") return {"selectedStreamingService.readyForStreaming"};
    if (key == "summary")
        return {"selectedStreamingService.streamAdvancedSettings.advancedStreamSettingsDescription",
                "selectedStreamingService.missing"};
    return HYWriterOutputDestinationSettings::keyPathsAffecting(key);
}

QVariantMap HYStreamWriterOutputDestinationSettings::dictionaryRepresentation() const {
    return dictionaryWith(&HYStreamingService::dictionaryRepresentation, absentRecords_);
}

QVariantMap HYStreamWriterOutputDestinationSettings::privacySensitiveDictionaryRepresentation() const {
    return dictionaryWith(&HYStreamingService::privacySensitiveDictionaryRepresentation, {});
}

QVariantMap HYStreamWriterOutputDestinationSettings::dictionaryWith(const DictionaryOf& dictionaryOf,
                                                                    QVariantMap records) const {
    QVariantMap dictionary = HYWriterOutputDestinationSettings::dictionaryRepresentation();
    showStates().save(*this, dictionary);
    auto services = streamingServices();
    std::ranges::sort(services, {}, [](const auto& service) { // whatever the order of the accounts
        return service->account ? service->account->uuidString() : QString();
    });
    for (const auto& service : std::as_const(services))
        if (hasRecord(*service)) records[freeKey(records, *service)] = dictionaryOf(*service);
    dictionary[servicesKey] = records;
    if (!choice_.isEmpty()) dictionary[selectionKey] = choice_;
    return dictionary;
}

// An account that nobody has used for this output is none of the show's business. What follows the show's format by
// itself was not set by anybody.
bool HYStreamWriterOutputDestinationSettings::hasRecord(const HYStreamingService& service) const {
    const auto untouched = untouched_.constFind(service.uuidString);
    if (untouched == untouched_.end() || service.uuidString == choice_) return true;
    using Encoders = HYAVEncoderSettings;
    const double frame = context()->frameRate().seconds();
    const int usualRate =
        frame > 0 ? Encoders::videoDataRateFor(Encoders::Use::Streaming, context()->videoSize(), 1 / frame) : 0;
    const bool hasUsualRate = service.streamAdvancedSettings->videoDataSettings->videoDataRate() == usualRate;
    const auto setByHand = [hasUsualRate](QVariantMap record) {
        for (QVariant& each : record) {
            QVariantMap part = each.toMap();
            if (part.isEmpty()) continue;
            for (const char* key : {"width", "height"}) part.remove(key);
            if (hasUsualRate) part.remove("videoDataRate");
            each = part;
        }
        return record;
    };
    return setByHand(*untouched) != setByHand(service.dictionaryRepresentation());
}

void HYStreamWriterOutputDestinationSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    HYWriterOutputDestinationSettings::restoreWithDictionary(dictionary);
    showStates().restore(*this, dictionary);

    if (const auto records = mapValue(dictionary[servicesKey])) {
        absentRecords_ = *records;
        choice_ = stringValue(dictionary[selectionKey]).value_or(QString());
        if (choice_.isEmpty()) selectedStreamingService = nullptr;
        restoreServices(streamingServices);
    } else if (const auto identifier = stringValue(dictionary["serviceContainingAccountData"])) {
        const auto older = mapValue(dictionary["serviceSettingsContainingAccountData"]).value_or(QVariantMap());
        const auto stored = mapValue(older[*identifier]);
        const auto services = streamingServices();
        const auto found = std::ranges::find(services, *identifier, &HYStreamingService::identifier);
        if (!stored || found == services.end()) return;
        (*found)->restoreWithDictionary(*stored);
        if ((*found)->account) noteNamed(**found);
        selectedStreamingService = *found;
    }
}

void HYStreamWriterOutputDestinationSettings::restoreServices(const QList<Ref<HYStreamingService>>& services) {
    auto waiting = services;
    for (const auto isMeant : {hasSameAccount, hasSameUser})
        waiting.removeIf([&](const Ref<HYStreamingService>& service) {
            for (auto record = absentRecords_.begin(); record != absentRecords_.end(); ++record) {
                const QVariantMap stored = record->toMap();
                if (!isMeant(record.key(), stored, *service)) continue;
                absentRecords_.erase(record);
                service->restoreWithDictionary(stored);
                if (stored.contains(HYStreamingService::accountIsNamedKey))
                    noteNamed(*service);
                else if (isMeant == hasSameUser)
                    noteNamed(*service, stored[HYStreamingService::accountUUIDKey].toString());
                return true;
            }
            return false;
        });
    for (const auto& service : std::as_const(waiting))
        if (service->account) untouched_[service->uuidString] = service->dictionaryRepresentation();

    for (const auto& service : services)
        if (service->uuidString() == choice_) selectedStreamingService = service;
    const bool isAbsent = std::ranges::any_of(absentRecords_, [this](const QVariant& record) {
        return record.toMap()[HYStreamingService::uuidKey] == choice_;
    });
    if (isAbsent) selectedStreamingService = nullptr;
}

void HYStreamWriterOutputDestinationSettings::noteNamed(HYStreamingService& service, const QString& accountID) const {
    const auto show = context()->document();
    service.isAccountNamed = true;
    for (const Reach& reach : service.reaches()) {
        reach.wasRead(show, accountID);
        service.isAccountNamed = reach.isHeldBack(show);
    }
}

QString HYStreamWriterOutputDestinationSettings::obfuscateWithString(const QString& text) {
    const int shown = text.size() >= 10 ? 4 : 0;
    return QString(text.size() - shown, 'X') + text.right(shown);
}

QVariantMap HYStreamWriterOutputDestinationSettings::apiRepresentation() const {
    const auto service = selectedStreamingService();
    const auto settings = service ? service->streamRTMPSettings() : make<HYStreamRTMPSettings>();
    const QString publicURL = settings->broadcastServerUrlString;
    return {{APIKeyRTMPUrl, obfuscateWithString(settings->ingestServerWithoutSecrets())},
            {APIKeyStreamingKey, obfuscateWithString(settings->streamKey)},
            {APIKeyPublicURL, publicURL.isNull() ? "" : publicURL}};
}

void HYStreamWriterOutputDestinationSettings::updateWithApiRepresentation(const QVariantMap& attributes) {
    const auto service = selectedStreamingService();
    if (!service) return;
    const QVariantMap shown = apiRepresentation();
    const auto update = [&](const QString& key, Property<QString>& property) {
        if (const auto text = stringValue(attributes[key]); text && *text != shown[key].toString()) property = *text;
    };
    const auto settings = service->streamRTMPSettings();
    update(APIKeyRTMPUrl, settings->ingestServerUrlString);
    update(APIKeyStreamingKey, settings->streamKey);
    update(APIKeyPublicURL, settings->broadcastServerUrlString);
}

} // namespace vela
