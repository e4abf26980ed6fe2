#include "app/core/document/ShowGatherer.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/rendering/templates/HYCompositionRepository.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/Show.h"
#include "app/core/show/ShowAttachment.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

namespace {

// Whoever opens the template has these.
void removeBuiltInCompositions(QVariantMap& dependencies) {
    const QString bundle = Bundle::main().resourcePath() + '/';
    for (const auto& kind : ShowPackage::compositionKinds()) {
        QStringList identifiers = dependencies.value(kind.key).toStringList();
        identifiers.removeIf([&](const QString& identifier) {
            const auto known = kind.repository.templateWithIdentifier(identifier);
            return known && known->compositionURL().toLocalFile().startsWith(bundle);
        });
        dependencies.insert(kind.key, identifiers);
    }
}

// A template names no devices: they are chosen anew on the machine that opens it.
QVariantList withoutDevices(QVariantList sources) {
    for (QVariant& each : sources) {
        QVariantMap source = each.toMap();
        if (source.value("class") != QStringLiteral("HYDeviceVideoSource")) continue;
        source.insert({{"audioDevice", QVariantMap()}, {"videoDevice", QVariantMap()}, {"templateSource", true}});
        each = source;
    }
    return sources;
}

// The id of a call admits to the show. Whoever opens the template gets new ones.
QVariantList withoutCallIDs(QVariantList sourcesOrOutputs) {
    const QString key = QStringLiteral("callID"), settingsKey = QStringLiteral("webRTCOutputSettings");
    for (QVariant& each : sourcesOrOutputs) {
        QVariantMap record = each.toMap();
        if (record.remove(key)) each = record;
        if (QVariantMap settings = record.value(settingsKey).toMap(); settings.remove(key)) {
            record.insert(settingsKey, settings);
            each = record;
        }
    }
    return sourcesOrOutputs;
}

// The stored record with what is so now. Keys that `isOurs` are gone unless they are still there; the others stay.
QVariantMap updated(const QVariant& stored, const QVariant& now, bool (*isOurs)(const QString& key) = nullptr) {
    QVariantMap record = stored.toMap();
    if (isOurs) record.removeIf([&](QVariantMap::iterator entry) { return isOurs(entry.key()); });
    record.insert(now.toMap());
    return record;
}

bool isMetadataText(const QString& key) {
    return key == u"title" || key == u"artist" || key == u"album" || key == u"comments";
}

// Older shows have the program mix at the top of the record. It has been taken over into the list.
bool isOfOldMasterMix(const QString& key) {
    return key == u"HYAudioGraphOutputVolume" || key.startsWith(u"com.marbeck.audiograph.enhanceunit.");
}

// The records of now, each with what else was stored for it.
QVariantList updatedList(const QVariant& stored, const QVariant& now, const QString& identifierKey,
                         QVariantMap (*update)(const QVariant& stored, const QVariant& now)) {
    const auto identifierOf = [&](const QVariant& record) { return record.toMap().value(identifierKey).toString(); };
    QHash<QString, QVariant> before;
    for (const QVariant& record : stored.toList()) before.insert(identifierOf(record), record);
    QVariantList records = now.toList();
    for (QVariant& record : records)
        if (const auto found = before.constFind(identifierOf(record)); found != before.cend())
            record = update(*found, record);
    return records;
}

QVariantMap updatedRow(const QVariant& stored, const QVariant& now) {
    return updated(stored, now);
}

QVariantMap updatedMix(const QVariant& stored, const QVariant& now) {
    const QString key = QStringLiteral("layerRepresentations");
    QVariantMap mix = updated(stored, now);
    mix.insert(key, updatedList(stored.toMap().value(key), mix.value(key), "layerIdentifier", updatedRow));
    return mix;
}

QVariantMap updatedAudioGraph(const QVariant& stored, const QVariant& now) {
    const QString key = QStringLiteral("HYAudioGraphMixConfigurations");
    QVariantMap graph = updated(stored, now, isOfOldMasterMix);
    graph.insert(key, updatedList(stored.toMap().value(key), graph.value(key), "identifier", updatedMix));
    return graph;
}

// What runs now is not to run in each new show.
QVariantList asStopped(QVariantList outputs) {
    for (QVariant& each : outputs) {
        QVariantMap output = each.toMap();
        output.remove("initiallyLive");
        each = output;
    }
    return outputs;
}

} // namespace

ShowGatherer::ShowGatherer(Show& show, const StoredShow& stored, ShowPackage package)
    : show_(show),
      package_(std::move(package)),
      contents_{.propertyList = stored.propertyList, .unreadableCompositions = stored.unreadableCompositions} {
    requireMainThread();
}

ShowContents ShowGatherer::gatherShow(int uniqueIdentifier) {
    const UndoDisabled noUndo(show_.undo);
    gather(false);
    document_.insert("volatileState", dictionaryRepresentationOfVolatileState());
    document_.insert("uniqueIdentifier", uniqueIdentifier);
    return finish(false);
}

ShowContents ShowGatherer::gatherTemplate(const QString& description) {
    const UndoDisabled noUndo(show_.undo);
    gather(true);
    document_.insert("templateMetadata",
                     updated(document_.value("templateMetadata"), QVariantMap{{"description", description}}));
    document_.insert("sources", withoutCallIDs(withoutDevices(document_.value("sources").toList())));
    QVariantMap state = document_.value("documentState").toMap();
    state.insert("outputDestinations", asStopped(withoutCallIDs(state.value("outputDestinations").toList())));
    document_.insert("documentState", state);
    return finish(true);
}

void ShowGatherer::gather(bool isTemplate) {
    contents_.latestFrame = show_.programRenderingEngine->latestFrame();
    contents_.formerPackage = show_.fileURL().toLocalFile();
    document_.insert("documentState", dictionaryRepresentationOfDocumentState());

    QVariantMap& dependencies = contents_.dependencies;
    document_.insert("layers", show_.layers->propertyListRepresentationOfLayers(&dependencies));
    show_.sourceRepository->determineSavingDependencies(dependencies);
    if (isTemplate) removeBuiltInCompositions(dependencies);
    for (const auto& kind : ShowPackage::compositionKinds()) kind.repository.determineSavingDependencies(dependencies);

    document_.insert("sources", show_.sourceRepository->propertyListRepresentation(dependencies));
    document_.insert("sourceGroups", show_.sourceRepository->groups.dictionaryRepresentationOfStructure());
    const QStringList files = dependencies.value("fileReferences").toStringList();
    const auto stored = show_.fileRepository->storedFiles(QSet<QString>(files.begin(), files.end()),
                                                          QUrl::fromLocalFile(package_.path()));
    document_.insert("fileReferences", stored.references);
    contents_.media = stored.copies;

    QVariant& audioGraph = document_["com.marbeck.document.audiograph"];
    audioGraph = updatedAudioGraph(audioGraph, show_.audioMixer->dictionaryRepresentation());
    document_.insert("remoteDataStore", show_.remoteDataStore());
}

QVariantMap ShowGatherer::dictionaryRepresentationOfDocumentState() const {
    QVariantMap state = document_.value("documentState").toMap();
    for (const QString& key : HYOutputDestinationManager::backwardsCompatibleKeys()) state.remove(key);
    state.insert("outputDestinations", show_.outputDestinationManager->dictionaryRepresentations());
    const QVariantMap older{{"showSettings", state.take("showSettings")}, {"showMetadata", state.take("showMetadata")}};
    QVariantMap controller = mapValue(state.value("showController")).value_or(older);
    const QVariantMap now = show_.showController->dictionaryRepresentation();
    controller["showSettings"] = updated(controller.value("showSettings"), now["showSettings"]);
    controller["showMetadata"] = updated(controller.value("showMetadata"), now["showMetadata"], isMetadataText);
    state.insert("showController", controller);
    state.insert("layerSets", show_.layerSetManager->dictionaryRepresentations());
    return state;
}

QVariantMap ShowGatherer::dictionaryRepresentationOfVolatileState() const {
    QVariantMap state = document_.value("volatileState").toMap();
    state.remove("selectedLayer");
    if (const auto layer = show_.layers->selectedLayer()) state.insert("selectedLayer", layer->identifier());
    QStringList settings;
    for (const auto& layer : show_.layers->layers())
        if (const auto setting = layer->editSetting()) settings.append(setting->identifier());
    settings.removeDuplicates();
    state.insert("selectedSettings", toVariant(settings));
    return state;
}

ShowContents ShowGatherer::finish(bool isTemplate) {
    for (const auto& attachment : show_.attachments()) attachment->write(document_, isTemplate);
    return std::move(contents_);
}

} // namespace vela
