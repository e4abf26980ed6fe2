#include "app/core/document/ShowReader.h"

#include "app/base/files/HYFileRepository.h"
#include "app/base/shell/errors/HYError.h"
#include "app/base/shell/events/Troubles.h"
#include "app/base/shell/windows/NMProgressController.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/document/RecoveryCopy.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/templates/HYCompositionRepository.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/show/Show.h"
#include "app/core/show/ShowAttachment.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/Try.h"
#include "platform/threads/Log.h"

#include <QScopeGuard>

namespace vela {

namespace {

constexpr int UnableToReadDocument = 3;

NMProgressController& progress() {
    return NMProgressController::sharedController();
}

// Turns the fractions of a loader into so many steps of the progress.
std::function<void(double)> progressHandler(const char* what, double steps) {
    return [what, steps, last = 0.0](double fraction) mutable {
        progress().incrementProgressByValue((fraction - std::exchange(last, fraction)) * steps);
        velaLog(LogLoading, 3, QString::asprintf("%s loading progress %f", what, fraction));
    };
}

// What a stored thing is called, after its kind.
QString titleOf(const QString& kind, const QVariantMap& stored) {
    for (const char* key : {"name", "title", "nameFallback"})
        if (const QString name = stored.value(key).toString(); !name.isEmpty())
            return QStringLiteral("%1 “%2”").arg(kind, name);
    return kind;
}

} // namespace

Result<StoredShow> ShowReader::read() {
    velaLog(LogLoading, 3,
            QStringLiteral("---- LOADING FROM URL (%1) ----").arg(QUrl::fromLocalFile(package_.path()).toString()));
    const UndoDisabled noUndo(show_.undo);
    {
        show_.audioMixer->suspressAudioGraphUpdates();
        const auto resume = qScopeGuard([this] { show_.audioMixer->resumeAudioGraphUpdates(); });
        TRY(readDocument());
        readSettings();
        TRY(readMedia());
        readSourcesAndLayers();
        readOutputs();
    }
    show_.audioMixer->rebuildAudiograph();
    finish();
    return std::move(stored_);
}

Result<void> ShowReader::readDocument() {
    progress().incrementProgressWithText("Checking document format…");
    if (!readDictionaryFile(package_.formatPath()))
        velaLog(
            LogLoading, 3,
            "format dictionary of file could not be found - trying to continue anyway\n\texpected Format.plist path: " +
                package_.formatPath());

    progress().incrementProgressWithText("Loading document…");
    const auto document = readDictionaryFile(package_.documentPath());
    if (!document)
        return HYError::errorWithCode(
            UnableToReadDocument,
            {{ErrorFilePathKey, package_.documentPath()},
             {ErrorDescriptionKey, QStringLiteral("The document \"%1\" could not be opened.").arg(package_.name())},
             {ErrorRecoverySuggestionKey, QStringLiteral("Its file \"Document.plist\" is missing or damaged.")},
             {ErrorUnderlyingKey, QVariant::fromValue(document.error())}});
    stored_.propertyList = RecoveryCopy::withoutNote(*document);
    mark(" document.plist read");
    return {};
}

void ShowReader::readSettings() {
    const QVariantMap& document = stored_.propertyList;
    // Shows that are made from one template must not share a number: remote control tells them apart by it.
    const auto identifier = integerValue(document.value("uniqueIdentifier"));
    if (identifier && show_.creator() != HYSourceOfCreation::DocumentTemplate) {
        show_.uniqueIdentifier = int(*identifier);
        show_.audioMixer->updateContextIdentifier(show_.uniqueIdentifier());
    }

    progress().incrementProgressWithText("Loading audio setup…");
    show_.audioMixer->restoreFromDictionaryRepresentation(document.value("com.marbeck.document.audiograph").toMap());

    // Older shows have settings and metadata right in their state.
    const QVariantMap state = document.value("documentState").toMap();
    show_.showController->restoreFromDictionaryRepresentation(mapValue(state.value("showController")).value_or(state));
    show_.audioMixer->adjustSampleRate(show_.showController->showSettings->audioSampleRate());
    show_.programRenderingEngine->adjustFrameRate(show_.frameRate());
    show_.remoteDataStore = document.value("remoteDataStore").toMap();
}

Result<void> ShowReader::readMedia() {
    velaLog(LogLoading, 3, QStringLiteral(" ---- LOADING REPOSITORY INFORMATION ----"));
    progress().incrementProgressWithText("Loading document media…");
    show_.fileRepository->addFileReferencesFromPropertyList(list("fileReferences"),
                                                            QUrl::fromLocalFile(package_.path()));
    mark(" read file references");

    QStringList stages{" read filter references", " read animation templates", " read composition templates"};
    for (const auto& kind : ShowPackage::compositionKinds()) {
        if (!kind.repository.addCompositionTemplatesFromPropertyList(list(kind.key), package_.path(), refOf(&show_))) {
            logMessage(QStringLiteral("ShowReader::read loading of %1Repository failed").arg(kind.key.chopped(1)));
            return HYError::errorWithCode(UnableToReadDocument,
                                          {{ErrorFilePathKey, package_.path() + '/' + kind.folder}});
        }
        keepUnreadable(kind);
        mark(stages.takeFirst());
    }
    return {};
}

// Also what is not there: it may still be on its way from another computer.
void ShowReader::keepUnreadable(const ShowPackage::Compositions& kind) {
    for (const QVariant& each : list(kind.key)) {
        const QVariantMap entry = each.toMap();
        const QString identifier = entry.value("compositionIdentifier").toString();
        if (kind.repository.templateForShow(refOf(&show_), identifier, entry.value("version").toDouble())) continue;
        if (const auto file = package_.compositionFile(kind.folder, entry.value("filename").toString()))
            stored_.unreadableCompositions.append({kind.key, entry, *file});
    }
}

void ShowReader::readSourcesAndLayers() {
    progress().updateProgressText("Loading sources…");
    DocumentSources(show_).addStockMediaSources([] { progress().incrementProgress(); });
    show_.sourceRepository->loader.readSources(list("sources"), progressHandler("Source", 3));
    show_.sourceRepository->groups.restoreStructureWithDictionaryRepresentations(
        stored_.propertyList.value("sourceGroups"));
    mark(" read sources");

    velaLog(LogLoading, 3, QStringLiteral("---- LOADING LAYERS ----"));
    progress().updateProgressText("Loading layers…");
    show_.layers->loadLayersFromArray(list("layers"), progressHandler("Layer", 5));
    mark(" read layers");

    progress().updateProgressText("Loading layer sets…");
    const QVariantMap state = stored_.propertyList.value("documentState").toMap();
    show_.layerSetManager->restoreWithDictionaryRepresentations(
        listValue(state.value("layerSets")).value_or(QVariantList()));
    mark(" read layer sets");
}

void ShowReader::readOutputs() {
    progress().incrementProgressWithText("Loading output destinations…");
    const QVariantMap state = stored_.propertyList.value("documentState").toMap();
    if (const auto outputs = listValue(state.value("outputDestinations")))
        show_.outputDestinationManager->restoreWithDictionaryRepresentations(*outputs);
    else // the whole show gives them their UUIDs, as a stranger could guess less
        show_.outputDestinationManager->restoreWithBackwardsCompatibleDictionary(
            state, QUuid::createUuidV5(QUuid(), writePropertyList(stored_.propertyList).valueOr({})));
    mark(" read output destinations");
}

void ShowReader::restoreSelection() {
    const QVariantMap state = stored_.propertyList.value("volatileState").toMap();
    // Only older shows name the edited variants here alone; in a template they may be those of an earlier day.
    const auto namesVariant = [](const QVariant& layer) { return layer.toMap().contains("editSetting"); };
    const QStringList listed = std::ranges::any_of(list("layers"), namesVariant)
                                   ? QStringList()
                                   : state.value("selectedSettings").toStringList();
    const QSet<QString> selected(listed.begin(), listed.end());
    for (const auto& layer : show_.layers->layers()) {
        const auto settings = layer->settings();
        const auto found =
            std::ranges::find_if(settings, [&](const auto& each) { return selected.contains(each->identifier()); });
        if (found != settings.end()) layer->settingsController->setSelectedObjects({*found});
    }
    if (const auto layer = show_.layers->layerForIdentifier(state.value("selectedLayer").toString()))
        show_.layers->layersController->setSelectedObjects({layer});
}

QStringList ShowReader::unmade() const {
    QStringList titles;
    for (const QVariant& entry : list("sources")) {
        const QVariantMap stored = entry.toMap();
        const QString identifier = stored.value("identifier").toString();
        if (show_.sourceRepository->loader.isUnmade(identifier)) titles.append(titleOf("source", stored));
        const auto source = show_.sourceRepository->sourceForIdentifier(identifier);
        if (!source) continue;
        QSet<QString> made{QString()};
        for (const auto& filter : source->filters()) made.insert(filter->identifier());
        for (const QVariant& filter : stored.value("filters").toList())
            if (!made.contains(filter.toMap().value("filterUUID").toString()))
                titles.append(QStringLiteral("filter of “%1”").arg(source->name()));
    }
    for (const QVariant& entry : list("layers")) {
        const QVariantMap stored = entry.toMap();
        const QString identifier = stored.value("identifier").toString();
        if (show_.layers->isUnmade(identifier)) titles.append(titleOf("layer", stored));
        const auto layer = show_.layers->layerForIdentifier(identifier);
        if (!layer) continue;
        for (const QVariant& setting : stored.value("layerSettings").toList()) {
            const QString variant = setting.toMap().value("identifier").toString();
            if (!variant.isEmpty() && !layer->settingWithIdentifier(variant))
                titles.append(titleOf("variant", setting.toMap()));
        }
    }
    for (const QVariant& entry : stored_.propertyList.value("documentState").toMap()["outputDestinations"].toList())
        if (!HYOutputDestinationManager::canMake(entry.toMap())) titles.append(titleOf("output", entry.toMap()));
    return titles;
}

void ShowReader::tellUnmade() const {
    constexpr qsizetype mostNames = 10;
    QStringList titles = unmade();
    if (titles.isEmpty()) return;
    const QString text = titles.size() == 1
                             ? QStringLiteral("One thing of this show can't be made here")
                             : QStringLiteral("%1 things of this show can't be made here").arg(titles.size());
    if (titles.size() > mostNames) titles = titles.first(mostNames) << QStringLiteral("…");
    const auto troubles = show_.showController->troubles();
    troubles->tell("unmade", {.text = text,
                              .advice = QStringLiteral("Missing: %1. Saving the show keeps what is missing.")
                                            .arg(titles.join(QStringLiteral(", "))),
                              .remedy = "Go On Without",
                              .mend = [weak = weakOf(troubles.get())] {
                                  if (const auto record = weak.lock()) record->withdraw("unmade");
                              }});
}

void ShowReader::finish() {
    velaLog(LogLoading, 3, QStringLiteral("---- LOADING VOLATILE STATE ----"));
    progress().incrementProgressWithText("Restoring user interface…");
    restoreSelection();
    tellUnmade();
    for (const auto& attachment : show_.attachments()) attachment->read(stored_.propertyList);
    mark(" COMPLETE - read volatile state");

    Queue::main().async([weak = weakOf(&show_)] {
        if (const auto show = weak.lock())
            NotificationCenter::shared().post(HYDocumentDidFinishLoadingNotification, show.get());
    });
    for (const auto& kind : ShowPackage::compositionKinds())
        velaLog(LogLoading, 3, ' ' + kind.repository.description());
    velaLog(LogLoading, 3, QStringLiteral(" ---- LOADING DONE ----"));
    progress().incrementProgressWithText("Creating window…");
}

QVariantList ShowReader::list(const QString& key) const {
    return listValue(stored_.propertyList.value(key)).value_or(QVariantList());
}

void ShowReader::mark(const QString& stage) {
    if (!logs(LogLoading, 3)) return;
    const std::clock_t now = std::clock();
    std::fprintf(stderr, "\nShowReader::read read_from_url %s: %0.6fs, total:%0.6fs", qPrintable(stage),
                 double(now - std::exchange(lastMark_, now)) / CLOCKS_PER_SEC, double(now - start_) / CLOCKS_PER_SEC);
}

} // namespace vela
