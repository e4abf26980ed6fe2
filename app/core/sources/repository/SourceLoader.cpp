#include "app/core/sources/repository/SourceLoader.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/rendering/templates/HYFilterTemplateRepository.h"
#include "app/core/rendering/templates/SavingDependencies.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/SourceListLoad.h"
#include "platform/data/FileTypes.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

constexpr qsizetype MostOpenCards = 20; // of files that come together

Error invalid(const char* what, const QVariant& value) {
    return Error::describing(QStringLiteral("NSOSStatusErrorDomain"), -50, what + value.toString());
}

// Kinds of sources that take files, in the order in which they are asked.
QList<SourceTemplateRecord> fileTemplates() {
    QList<SourceTemplateRecord> templates = SourceKind::allTemplates();
    templates.removeIf([](const SourceTemplateRecord& record) { return !record.fileTypes || !record.makeWithFile; });
    std::ranges::stable_sort(templates, {}, &SourceTemplateRecord::fileOrder);
    return templates;
}

// Nobody knows the keys of a source that could not be made, so every text in it that names a file of the show counts.
void addFilesNamedIn(const QVariant& value, const HYFileRepository& files, QVariantMap& dependencies) {
    if (const auto text = stringValue(value)) {
        if (files.fileReferenceForIdentifier(*text)) addSavingDependency(dependencies, "fileReferences", *text);
    } else if (const auto map = mapValue(value)) {
        for (const QVariant& entry : *map) addFilesNamedIn(entry, files, dependencies);
    } else if (const auto list = listValue(value)) {
        for (const QVariant& entry : *list) addFilesNamedIn(entry, files, dependencies);
    }
}

void addFilterTemplatesOf(const QVariantMap& source, const Ref<Show>& show, QVariantMap& dependencies) {
    for (const QVariant& entry : source.value("filters").toList()) {
        const QVariantMap record = entry.toMap();
        if (const auto found = HYFilterTemplateRepository::sharedFilterTemplateRepository().templateForShow(
                show, record.value("filterIdentifier").toString(), record.value("filterVersion").toDouble()))
            addSavingDependency(dependencies, "filterTemplates", found->identifier());
    }
}

} // namespace

LoadedSources SourceLoader::addSourcesFromPropertyList(const QVariantList& list, const Options& options) {
    return SourceListLoad(repository_, list, options).run();
}

void SourceLoader::readSources(const QVariantList& list, std::function<void(double)> progressHandler) {
    SourceListLoad load(repository_, list, {.progressHandler = std::move(progressHandler)});
    load.run();
    for (qsizetype index : load.unmadeIndexes()) {
        unmade_.append({index, list[index].toMap()});
        unmadeIdentifiers_.insert(unmade_.last().dictionary.value(HYSourceIdentifierKey).toString());
    }
}

Result<Ref<HYSource>> SourceLoader::createUninitalizedSourceWithProperties(const QVariantMap& properties) const {
    const QVariant className = properties.value("class"), identifier = properties.value(HYSourceIdentifierKey);
    if (!stringValue(className)) return invalid("Invalid class name: ", className);
    if (!SourceClasses::shared().contains(className.toString())) return invalid("Invalid class: ", className);
    if (!stringValue(identifier)) return invalid("Invalid identifier: ", identifier);

    const auto show = repository_.document();
    const auto source = show ? SourceClasses::shared().make(className.toString(), show) : nullptr;
    if (!source) return invalid("Failed to create: ", className);
    source->setIdentifier(identifier.toString());
    source->setCreator(show->creator());
    return source;
}

Result<Ref<HYSource>> SourceLoader::createSourceWithProperties(const QVariantMap& properties) const {
    const auto source = createUninitalizedSourceWithProperties(properties);
    if (!source) return source;
    const auto result = (*source)->setupWithProperties(properties);
    if (result) return source;
    (*source)->cleanup();
    return result.error();
}

Ref<HYSource> SourceLoader::createSourceWithFileReference(const Ref<HYFileReference>& file) const {
    const auto show = repository_.document();
    if (!show || !file) return nullptr;
    const auto conforms = [type = file->UTI()](const QString& taken) { return typeConformsTo(type, taken); };
    for (const SourceTemplateRecord& record : fileTemplates())
        if (std::ranges::any_of(record.fileTypes(), conforms))
            if (auto source = record.makeWithFile(show, file)) return source;
    return nullptr;
}

QList<Ref<HYSource>> SourceLoader::createSourcesWithURLs(const QList<QUrl>& urls, unsigned mask) const {
    const auto show = repository_.document();
    if (!show) return {};
    const auto mode = mask & 1 ? HYFileReferenceModeAbsolutePath : HYFileReferenceModeCopiedIntoDocument;

    NotificationCenter::shared().post(HYSourceRepositoryWillAddMultipleSourcesNotification, &repository_);
    QList<Ref<HYSource>> sources;
    for (const QUrl& url : urls) {
        const auto file = show->fileRepository->addFileReferenceWithFileURL(url, mode);
        if (!file)
            velaLog(LogSources, 1, "Error: Can't create file reference for " + url.path());
        else if (const auto source = createSourceWithFileReference(file))
            sources.append(source);
        else
            velaLog(LogSources, 1, "Error: Can't create source for " + url.path());
    }
    // The panel makes the settings of those that are open, which takes it long for a folder of photos.
    if (sources.size() > MostOpenCards)
        for (const auto& source : std::as_const(sources)) source->isExpanded = false;
    NotificationCenter::shared().post(HYSourceRepositoryDidAddMultipleSourcesNotification, &repository_,
                                      {{HYSourceRepositoryNotificationSourcesKey, toVariant(sources)}});
    return sources;
}

QStringList SourceLoader::supportedUTITypes() {
    QStringList types;
    for (const SourceTemplateRecord& record : fileTemplates()) types += record.fileTypes();
    types.removeDuplicates();
    return types;
}

bool SourceLoader::isUnmade(const QString& identifier) const {
    return unmadeIdentifiers_.contains(identifier) && !repository_.sourceForIdentifier(identifier);
}

void SourceLoader::addDependenciesOfUnmade(QVariantMap& dependencies) const {
    const auto show = repository_.document();
    for (const Unmade& unmade : unmade_) {
        if (show && show->fileRepository) addFilesNamedIn(unmade.dictionary, *show->fileRepository, dependencies);
        addFilterTemplatesOf(unmade.dictionary, show, dependencies);
    }
}

void SourceLoader::insertUnmade(QVariantList& savedSources) const {
    for (const auto& [index, dictionary] : unmade_)
        if (isUnmade(dictionary.value(HYSourceIdentifierKey).toString()))
            savedSources.insert(std::min(index, savedSources.size()), dictionary);
}

} // namespace vela
