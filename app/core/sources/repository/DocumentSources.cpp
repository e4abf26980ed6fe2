#include "app/core/sources/repository/DocumentSources.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/core/sources/kinds/HYCompositionVideoSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/templates/HYAnimationTemplateRepository.h"
#include "app/core/sources/templates/HYSourceTemplatesRepository.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

#include <QDirIterator>
#include <QUuid>
#include <ranges>

namespace vela {

namespace {

QStringList sortedEntriesBelow(const QString& folder) {
    QStringList paths;
    for (QDirIterator entries(folder, QDir::AllEntries | QDir::NoDotAndDotDot, QDirIterator::Subdirectories);
         entries.hasNext();)
        paths.append(entries.next());
    paths.sort();
    return paths;
}

// Shows store what comes out of this: it must never change.
QString stockIdentifier(const QString& relativePath) {
    return QUuid::createUuidV5(QUuid(), "StockMedia/" + relativePath).toString(QUuid::WithoutBraces).toUpper();
}

} // namespace

Ref<HYSource> DocumentSources::defaultSourceForInputKey(const QString& inputKey) const {
    if (!inputKey.startsWith(HYProtocolInputVideoSourcePrefix)) return nullptr;
    return placeholderSourceForLetter(QString(inputKey).remove(HYProtocolInputVideoSourcePrefix).remove("Image"));
}

Ref<HYSource> DocumentSources::placeholderSourceForLetter(const QString& letter) const {
    if (letter.size() != 1) return nullptr;
    const int index = quint16(letter[0].unicode() - u'A');

    const auto placeholders = show_.sourceRepository->placeholderSources();
    for (const auto& source : placeholders | std::views::reverse) {
        const auto composition = source->composition();
        if (composition && doubleValue(composition->valueForInputKey(HYPlaceholderLetterInputKey)) == index)
            return source;
    }

    const auto placeholderTemplate =
        HYAnimationTemplateRepository::sharedAnimationTemplateRepository().templateForCompositionIdentifier(
            HYPlaceholderCompositionIdentifier);
    const Ref<HYSource> source =
        placeholderTemplate ? HYCompositionVideoSource::withCompositionTemplate(refOf(&show_), placeholderTemplate)
                            : nullptr;
    if (!source) return nullptr;
    source->hideFromSourceRepository = true;
    source->composition()->setValue(index, HYPlaceholderLetterInputKey);
    show_.sourceRepository->insertSource(source);
    return source;
}

LoadedSources DocumentSources::addSourcesFromPropertyList(const QVariantList& list) const {
    for (const QVariant& entry : list) {
        const QVariantMap dictionary = entry.toMap();
        addFileReferencesFromPropertyListArray({dictionary.value("fileReferenceDehydrated")});
        addFileReferencesFromPropertyListArray(dictionary.value("playlistFileReferencesDehydrated").toList());
    }

    HYSourceRepository& repository = *show_.sourceRepository;
    repository.groups.beginUpdates();
    const auto loaded = repository.loader.addSourcesFromPropertyList(list, {.areForeign = true});
    repository.groups.assignRemainingSourcesToSourceGroups(list);
    for (const auto& source : loaded.added) {
        if (!source->hideFromSourceRepository()) repository.undo.registerUndoOfInsertion(*source);
        repository.announceAdded(source);
    }
    repository.groups.endUpdates();
    return loaded;
}

void DocumentSources::addFileReferencesFromPropertyListArray(const QVariantList& references) const {
    for (const QVariant& entry : references) {
        const auto reference = mapValue(entry);
        if (!reference) continue;
        show_.fileRepository->addPastedFileReference(*reference);
        if (!show_.fileRepository->fileReferenceForIdentifier(reference->value("identifier").toString()))
            velaLog(LogSources, 1,
                    "Error: Can't restore file reference from propertyList: " +
                        reference->value("filename").toString());
    }
}

Ref<HYSource> DocumentSources::addSourceWithTypeIdentifier(const QString& typeIdentifier) const {
    const auto found =
        HYSourceTemplatesRepository::sharedSourceTemplatesRepository().templateWithTypeIdentifier(typeIdentifier);
    const auto source = found ? found->instantiateNewSource(refOf(&show_)) : nullptr;
    if (source) show_.sourceRepository->insertSource(source);
    return source;
}

QList<Ref<HYSource>> DocumentSources::addMediaSources(const QList<QUrl>& urls, unsigned mask,
                                                      const QString& groupIdentifier) const {
    const auto sources = show_.sourceRepository->loader.createSourcesWithURLs(urls, mask);
    for (const auto& source : sources) {
        source->setCreator(HYSourceOfCreation::User);
        show_.sourceRepository->insertSource(source, groupIdentifier);
    }
    if (const auto undoManager = show_.undoManager(); undoManager && !sources.isEmpty())
        undoManager->setActionName("Create Media Source");
    return sources;
}

void DocumentSources::addStockMediaSources(const std::function<void()>& didAddEntry, const QString& folder) const {
    HYSourceRepository& repository = *show_.sourceRepository;
    for (const QString& path : sortedEntriesBelow(folder)) {
        if (didAddEntry) didAddEntry();
        const QString identifier = stockIdentifier(QDir(folder).relativeFilePath(path));
        if (repository.sourceForIdentifier(identifier)) continue;

        const auto source =
            repository.loader.createSourceWithFileReference(show_.fileRepository->addFileReferenceWithFileURL(
                QUrl::fromLocalFile(path), HYFileReferenceModeAbsolutePath));
        if (!source) {
            velaLog(LogSources, 1, "couldn't load stock media file " + path);
            continue;
        }
        source->setIdentifier(identifier);
        source->setCreator(show_.creator());
        source->isApplicationProvided = true;
        source->isExpanded = false; // it has nothing to set
        repository.appendSource(source);
    }
}

QString DocumentSources::stockMediaFolder() {
    return Bundle::main().resourcePath() + "/StockMedia";
}

} // namespace vela
