#include "app/core/document/ShowWriter.h"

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
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

// Whoever opens the template has these.
void removeBuiltInCompositions(QVariantMap& dependencies) {
    const QString bundle = Bundle::main().resourcePath() + '/';
    for (const auto& kind : ShowPackage::compositionKinds()) {
        if (kind.key == "animationTemplates") continue;
        QStringList identifiers = dependencies.value(kind.key).toStringList();
        identifiers.removeIf([&](const QString& identifier) {
            const auto known = kind.repository.templateWithIdentifier(identifier);
            return known && known->compositionURL().toLocalFile().startsWith(bundle);
        });
        dependencies.insert(kind.key, identifiers);
    }
}

// They are chosen anew on the machine that opens the template.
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
    QVariantList records = now.toList();
    for (const QVariant& before : stored.toList())
        for (QVariant& record : records)
            if (record.toMap().value(identifierKey) == before.toMap().value(identifierKey))
                record = update(before, record);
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

} // namespace

ShowWriter::ShowWriter(Show& show, const StoredShow& stored, ShowPackage package)
    : show_(show), stored_(stored), package_(std::move(package)), document_(stored.propertyList) {}

Result<void> ShowWriter::writeShow(int uniqueIdentifier) {
    const UndoDisabled noUndo(show_.undo);
    auto& title = show_.showController->showMetadata->title;
    if (title().isEmpty()) title = package_.name();
    if (auto written = writeContent(false); !written) return written;
    document_.insert("volatileState", dictionaryRepresentationOfVolatileState());
    document_.insert("uniqueIdentifier", uniqueIdentifier);
    return writeDocument(false);
}

Result<void> ShowWriter::writeTemplate(const QString& description) {
    const UndoDisabled noUndo(show_.undo);
    if (auto written = writeContent(true); !written) return written;
    document_.insert("templateMetadata",
                     updated(document_.value("templateMetadata"), QVariantMap{{"description", description}}));
    document_.insert("sources", withoutCallIDs(withoutDevices(document_.value("sources").toList())));
    QVariantMap state = document_.value("documentState").toMap();
    state.insert("outputDestinations", withoutCallIDs(state.value("outputDestinations").toList()));
    document_.insert("documentState", state);
    return writeDocument(true);
}

Result<void> ShowWriter::writeContent(bool isTemplate) {
    if (auto written = package_.writeBasicBundle(show_.programRenderingEngine->latestFrame()); !written) return written;
    document_.insert("documentState", dictionaryRepresentationOfDocumentState());

    QVariantMap dependencies;
    document_.insert("layers", show_.layers->propertyListRepresentationOfLayers(&dependencies));
    show_.sourceRepository->determineSavingDependencies(dependencies);
    if (isTemplate) removeBuiltInCompositions(dependencies);
    for (const auto& kind : ShowPackage::compositionKinds()) kind.repository.determineSavingDependencies(dependencies);

    document_.insert("sources", show_.sourceRepository->propertyListRepresentation(dependencies));
    document_.insert("sourceGroups", show_.sourceRepository->groups.dictionaryRepresentationOfStructure());
    for (const auto& kind : ShowPackage::compositionKinds())
        if (auto written = writeCompositions(kind, dependencies); !written) return written;
    const QStringList files = dependencies.value("fileReferences").toStringList();
    const auto references = show_.fileRepository->propertyListRepresentationWithSavingDependencies(
        QSet<QString>(files.begin(), files.end()), QUrl::fromLocalFile(package_.path()));
    if (!references) return references.error();
    document_.insert("fileReferences", *references);

    QVariant& audioGraph = document_["com.marbeck.document.audiograph"];
    audioGraph = updatedAudioGraph(audioGraph, show_.audioMixer->dictionaryRepresentation());
    document_.insert("remoteDataStore", show_.remoteDataStore());
    return {};
}

Result<void> ShowWriter::writeCompositions(const ShowPackage::Compositions& kind, const QVariantMap& dependencies) {
    auto entries = kind.repository.propertyListRepresentationWithSavingDependencies(dependencies, package_.path());
    if (!entries) return entries.error();
    for (const auto& kept : stored_.unreadableCompositions) {
        const QString path = package_.path() + '/' + kind.folder + '/' + kept.entry.value("filename").toString();
        if (kept.key != kind.key || QFileInfo::exists(path)) continue; // it has been installed meanwhile
        if (auto written = writeFileAtomically(path, kept.file); !written) return written;
        entries->append(kept.entry);
    }
    document_.insert(kind.key, *entries);
    return {};
}

QVariantMap ShowWriter::dictionaryRepresentationOfDocumentState() const {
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

QVariantMap ShowWriter::dictionaryRepresentationOfVolatileState() const {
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

Result<void> ShowWriter::writeDocument(bool isTemplate) {
    for (const auto& attachment : show_.attachments()) attachment->write(document_, isTemplate);
    return writePropertyListFile(package_.documentPath(), document_);
}

} // namespace vela
