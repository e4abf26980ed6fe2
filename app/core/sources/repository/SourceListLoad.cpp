#include "app/core/sources/repository/SourceListLoad.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

// None for the dictionary of any other source.
std::optional<QString> letterOfPlaceholder(const QVariantMap& dictionary) {
    if (stringValue(dictionary.value("compositionIdentifier")) != HYPlaceholderCompositionIdentifier) return {};
    const auto number = integerValue(dictionary.value("inputValues").toMap().value(HYPlaceholderLetterInputKey));
    if (!number) return {};
    return QString(QChar(u'A' + quint8(*number)));
}

bool isStoredStock(const HYSource& source, const QVariantMap& dictionary) {
    return source.isApplicationProvided() && dictionary.value("class") == SourceKind::classNameOf(source);
}

bool isFileThere(const HYSourceRepository& repository, const QVariantMap& dictionary) {
    const auto show = repository.document();
    const auto file =
        show ? show->fileRepository->fileReferenceForIdentifier(dictionary.value("fileReference").toString()) : nullptr;
    return file && file->checkFileStatus() != HYFileStatusMissing;
}

} // namespace

SourceListLoad::SourceListLoad(HYSourceRepository& repository, const QVariantList& list, SourceLoader::Options options)
    : repository_(repository), options_(std::move(options)) {
    for (qsizetype index = 0; index < list.size(); ++index)
        if (auto dictionary = mapValue(list[index])) entries_.append({index, *dictionary});
    if (!options_.keepsNames) takenNames_ = repository.sourceNames();
}

LoadedSources SourceListLoad::run() {
    for (Entry& entry : entries_) {
        findOrCreate(entry);
        step();
    }
    // Placeholders first: a composition that asks for one before it is known would get a second.
    for (bool placeholders : {true, false}) {
        for (Entry& entry : entries_) {
            if (letterOfPlaceholder(entry.dictionary).has_value() != placeholders) continue;
            configure(entry);
            step();
        }
    }
    const auto find = [this](const QString& stored) {
        return repository_.sourceForIdentifier(result_.effectiveIdentifiers.value(stored, stored));
    };
    QSet<const HYSource*> listed;
    for (const Entry& entry : std::as_const(entries_)) {
        if (entry.source && !entry.source->isCleanedUp()) {
            if (isToBeSetUp(entry)) entry.source->updateFilterWithSourcesWithProperties(entry.dictionary, find);
            if (entry.isNew) result_.added.append(entry.source);
            if (!listed.contains(entry.source.get())) result_.sources.append(entry.source);
            listed.insert(entry.source.get());
            velaLog(LogSources, 3,
                    QStringLiteral("Source %1 has id %2").arg(entry.source->name(), entry.source->identifier()));
        }
        step();
    }
    return result_;
}

QList<qsizetype> SourceListLoad::unmadeIndexes() const {
    QList<qsizetype> indexes;
    for (const Entry& entry : entries_)
        if (entry.isUnmade) indexes.append(entry.index);
    return indexes;
}

void SourceListLoad::findOrCreate(Entry& entry) {
    const auto identifier = stringValue(entry.dictionary.value(HYSourceIdentifierKey));
    entry.isUnmade = !identifier;
    if (!identifier) return;
    entry.storedIdentifier = *identifier;
    auto& effective = result_.effectiveIdentifiers;

    const auto existing = repository_.sourceForIdentifier(*identifier);
    const bool isStock = existing && isStoredStock(*existing, entry.dictionary);
    const auto letter = options_.areForeign ? letterOfPlaceholder(entry.dictionary) : std::nullopt;
    if (letter) {
        const auto show = repository_.document();
        const auto placeholder = show ? DocumentSources(*show).placeholderSourceForLetter(*letter) : nullptr;
        effective.insert(*identifier, placeholder ? placeholder->identifier() : QString());
    } else if (*identifier == HYNoneSourceIdentifier || (isStock && options_.areForeign)) { // not this list's to set up
        effective.insert(*identifier, *identifier);
    } else if (effective.contains(*identifier)) {
        entry.source = repository_.sourceForIdentifier(effective.value(*identifier));
        entry.dictionary.remove("name"); // the first entry has given it one that is free
    } else {
        if (isStock) {
            entry.source = existing;
            if (!isFileThere(repository_, entry.dictionary)) // the application has moved since
                entry.dictionary.remove("fileReference");
        } else if (existing && existing->isEquivalentToDictionaryRepresentation(entry.dictionary)) {
            entry.source = existing;
        } else {
            create(entry, existing != nullptr);
        }
        effective.insert(*identifier, entry.source ? entry.source->identifier() : QString());
    }
    if (entry.source) entry.dictionary.insert(HYSourceIdentifierKey, entry.source->identifier());
}

void SourceListLoad::create(Entry& entry, bool needsNewIdentifier) {
    const auto made = repository_.loader.createUninitalizedSourceWithProperties(entry.dictionary);
    if (!made) return giveUp(entry, made.error());

    entry.source = *made;
    entry.isNew = true;
    if (needsNewIdentifier) entry.source->unsafeRenewIdentifier();
    // Most films and pictures have no name but that of their file.
    const bool isNamedByFile = options_.areForeign && entry.dictionary.contains("fileReference") &&
                               !entry.dictionary.contains("compositionIdentifier");
    const auto own = stringValue(entry.dictionary.value("name"));
    const QString name = isNamedByFile && !own ? entry.dictionary["nameFallback"].toString() : own.value_or(QString());
    const auto isTaken = [&](const QString& one) { return takenNames_.contains(one); };
    if (const QString free = uniqueStringByIncrementing(name, isTaken); own || free != name)
        entry.dictionary.insert("name", free);
    if (options_.areForeign) { // at once: the next one of its kind counts on from there
        entry.source->sourceNumber =
            repository_.nextSourceNumberForSourceWithKindOfClass(entry.dictionary["class"].toString());
        entry.dictionary.insert("sourceNumber", entry.source->sourceNumber());
    }
    repository_.appendUnconfigured(entry.source);
}

// Shows of one origin have the same sources, each with settings of its own.
bool SourceListLoad::isToBeSetUp(const Entry& entry) const {
    return entry.source && !entry.source->isCleanedUp() && (entry.isNew || !options_.areForeign);
}

void SourceListLoad::configure(Entry& entry) {
    const Ref<HYSource> source = entry.source;
    if (!isToBeSetUp(entry)) return;

    repository_.undo.unregisterUndoObserversFor(*source); // filters are watched whatever the source's own switch says
    const Result<void> result = [&] {
        SourceUndoDisabled undoDisabled(*source);
        return source->setupWithProperties(entry.dictionary);
    }();
    if (result || !entry.isNew) return repository_.sourceWasConfigured(source);

    repository_.removeSourcesAtIndexes({repository_.sources.indexOf(source)});
    giveUp(entry, result.error());
}

// The log gets the class alone: the other properties may hold secrets.
void SourceListLoad::giveUp(Entry& entry, const Error& error) {
    velaLog(LogSources, 1,
            QStringLiteral("Failed to create source of class '%1' with identifier '%2': %3")
                .arg(entry.dictionary.value("class").toString(), entry.storedIdentifier, error.localizedDescription()));
    entry.source = nullptr;
    entry.isUnmade = true;
    result_.effectiveIdentifiers.insert(entry.storedIdentifier, {});
}

void SourceListLoad::step() {
    if (options_.progressHandler) options_.progressHandler(double(++steps_) / double(3 * entries_.size()));
}

} // namespace vela
