#include "app/kinds/streaming/HYStreamWriterOutputDestinationSettings.h"

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "app/core/show/Show.h"
#include "app/core/undo/DocumentUndo.h"
#include "app/kinds/streaming/services/HYCustomStreamingService.h"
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
}

void HYStreamWriterOutputDestinationSettings::cleanup() {
    HYWriterOutputDestinationSettings::cleanup();
    selectionToken_.reset();
    for (const auto& service : streamingServices()) service->cleanup();
    streamingServices.clear();
}

void HYStreamWriterOutputDestinationSettings::selectionDidChange() {
    absentSelection_.clear();
    const auto service = selectedStreamingService();
    if (!service) return;
    service->setDelegate(this);
    service->streamAdvancedSettings->videoDataSettings->videoProvider = videoProvider();
}

void HYStreamWriterOutputDestinationSettings::updateStreamingServices() {
    const auto before = streamingServices();
    const auto now = HYStreamingServicesManager::shared().updateStreamingServicesFromGiven(before);
    const auto show = context()->document();
    if (now == before || !show) return;
    const UndoDisabled undoDisabled(show->undo);
    streamingServices = now;

    const auto selected = selectedStreamingService();
    auto gone = before;
    gone.removeIf([&](const auto& service) { return now.contains(service); });
    if (gone.removeOne(selected)) gone.append(selected); // last, as for saving
    for (const auto& service : std::as_const(gone)) {
        // Of two accounts of one name the one that stays keeps its own settings.
        const bool hasNamesake = std::ranges::any_of(before, [&](const auto& other) {
            return now.contains(other) && other->identifier() == service->identifier();
        });
        if (!hasNamesake) absentServices_[service->identifier()] = service->dictionaryRepresentation();
    }
    QString selection = absentSelection_;
    if (selected && !now.contains(selected)) {
        selection = selected->uuidString();
        selectedStreamingService = nullptr; // no other may take its place
    }
    restoreServices(QVariantMap(absentServices_), selection);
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
    if (service) return service->missing();
    const bool isLocked(NMAccountManager::shared().obstacle());
    return {.text =
                isLocked ? "The account is locked in the desktop's key ring" : "Not signed in to the chosen account",
            .remedy = "Show Accounts",
            .mend = [] { selectPrefPane("HYPrefsAccounts"); }};
}

// Only the server, since the rest of the address may be a secret that is kept apart from the show.
QList<Reach> HYStreamWriterOutputDestinationSettings::reaches() const {
    const auto custom = std::dynamic_pointer_cast<HYCustomStreamingService>(selectedStreamingService());
    if (!custom) return {};
    const QUrl server = streamServerUrl(custom->streamRTMPSettings->ingestServerUrlString().trimmed());
    return {{QStringLiteral("Stream to"), server.host()}};
}

QStringList HYStreamWriterOutputDestinationSettings::keyPathsAffecting(const QString& key) const {
    if (key == "ready") return {"selectedStreamingService.readyForStreaming"};
    if (key == "summary")
        return {"selectedStreamingService.streamAdvancedSettings.advancedStreamSettingsDescription",
                "selectedStreamingService.missing"};
    return HYWriterOutputDestinationSettings::keyPathsAffecting(key);
}

QVariantMap HYStreamWriterOutputDestinationSettings::dictionaryRepresentation() const {
    return withAbsentServices(dictionaryWith(&HYStreamingService::dictionaryRepresentation));
}

QVariantMap HYStreamWriterOutputDestinationSettings::privacySensitiveDictionaryRepresentation() const {
    return dictionaryWith(&HYStreamingService::privacySensitiveDictionaryRepresentation);
}

QVariantMap HYStreamWriterOutputDestinationSettings::dictionaryWith(
    const std::function<QVariantMap(const HYStreamingService&)>& dictionaryOf) const {
    QVariantMap dictionary = HYWriterOutputDestinationSettings::dictionaryRepresentation();
    showStates().save(*this, dictionary);

    QVariantMap entries;
    for (const auto& service : streamingServices()) entries[service->identifier()] = dictionaryOf(*service);
    if (const auto selected = selectedStreamingService()) {
        entries[selected->identifier()] = dictionaryOf(*selected); // last, as two accounts of one name share that
        dictionary[selectionKey] = selected->uuidString();
    }
    dictionary[servicesKey] = entries;
    return dictionary;
}

QVariantMap HYStreamWriterOutputDestinationSettings::withAbsentServices(QVariantMap dictionary) const {
    if (absentServices_.isEmpty()) return dictionary;
    QVariantMap entries = absentServices_;
    entries.insert(dictionary[servicesKey].toMap());
    dictionary[servicesKey] = entries;
    if (!absentSelection_.isEmpty()) dictionary[selectionKey] = absentSelection_;
    return dictionary;
}

void HYStreamWriterOutputDestinationSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    HYWriterOutputDestinationSettings::restoreWithDictionary(dictionary);
    showStates().restore(*this, dictionary);

    if (const auto entries = mapValue(dictionary[servicesKey])) {
        const auto selection = stringValue(dictionary[selectionKey]);
        if (!selection) selectedStreamingService = nullptr;
        restoreServices(*entries, selection.value_or(QString()));
    } else if (const auto identifier = stringValue(dictionary["serviceContainingAccountData"])) {
        const auto older = mapValue(dictionary["serviceSettingsContainingAccountData"]).value_or(QVariantMap());
        if (const auto service = restoreService(*identifier, older[*identifier])) selectedStreamingService = service;
    }
}

// An identifier has the user's name, which may have been changed at the platform since the show was saved.
QVariantMap HYStreamWriterOutputDestinationSettings::underPresentNames(QVariantMap entries) const {
    for (const auto& service : streamingServices()) {
        if (!service->account || entries.contains(service->identifier())) continue;
        const auto found = std::ranges::find_if(entries, [&](const QVariant& entry) {
            return entry.toMap()[HYStreamingService::accountUUIDKey] == service->account->uuidString();
        });
        if (found == entries.end()) continue;
        const QVariant entry = *found;
        entries.erase(found);
        entries[service->identifier()] = entry;
    }
    return entries;
}

void HYStreamWriterOutputDestinationSettings::restoreServices(const QVariantMap& entries, const QString& selection) {
    absentServices_.clear();
    for (const auto& [identifier, entry] : underPresentNames(entries).asKeyValueRange()) {
        const auto service = restoreService(identifier, entry);
        if (!service)
            absentServices_[identifier] = entry;
        else if (service->uuidString() == selection)
            selectedStreamingService = service;
    }
    const bool isAbsent = std::ranges::any_of(absentServices_, [&](const QVariant& entry) {
        return stringValue(entry.toMap()[HYStreamingService::uuidKey]) == selection;
    });
    if (!isAbsent) return;
    selectedStreamingService = nullptr;
    absentSelection_ = selection;
}

// Only the first of that identifier: two services of one UUID could not be told apart.
Ref<HYStreamingService> HYStreamWriterOutputDestinationSettings::restoreService(const QString& identifier,
                                                                                const QVariant& entry) {
    const auto stored = mapValue(entry);
    const auto services = streamingServices();
    const auto found = std::ranges::find(services, identifier, &HYStreamingService::identifier);
    if (!stored || found == services.end()) return nullptr;
    (*found)->restoreWithDictionary(*stored);
    return *found;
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
