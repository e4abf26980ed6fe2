#include "app/core/sources/repository/HYSourceRepository.h"

#include "app/core/rendering/templates/SavingDependencies.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/repository/LeavingSources.h"
#include "libs/foundation/Strings.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

namespace {

const QString sourcesKey = QStringLiteral("sources");

QSet<QString> namedSources(const QVariantMap& dependencies) {
    const QStringList identifiers = dependencies.value(sourcesKey).toStringList();
    return {identifiers.begin(), identifiers.end()};
}

template <typename Test> HYSourceRepository::Sources matching(HYSourceRepository::Sources sources, Test test) {
    sources.removeIf([&](const Ref<HYSource>& source) { return !test(*source); });
    return sources;
}

} // namespace

HYSourceRepository::HYSourceRepository(const Ref<Show>& show) : show_(show) {}

HYSourceRepository::~HYSourceRepository() {
    cleanup();
}

void HYSourceRepository::cleanup() {
    if (cleanedUp_.exchange(true)) return; // a closed show may end on any thread
    requireMainThread();
    if (const auto show = document()) fadeOutSources(*show, sources());
    for (const auto& source : sources()) {
        undo.unregisterUndoObserversFor(*source);
        source->cleanup();
    }
}

Ref<HYUndoManager> HYSourceRepository::undoManager() const {
    const auto show = document();
    return show ? show->undoManager() : nullptr;
}

Ref<HYSource> HYSourceRepository::sourceForIdentifier(const QString& identifier) const {
    if (identifier == HYNoneSourceIdentifier) return HYNoneVideoSource::sharedNoneSource();
    std::lock_guard lock(mutex_);
    return sourcesDictionary_.value(identifier);
}

HYSourceRepository::Sources HYSourceRepository::sourcesWithMemberOfClass(const QString& className) const {
    return matching(sources(), [&](const HYSource& source) { return SourceKind::classNameOf(source) == className; });
}

HYSourceRepository::Sources
HYSourceRepository::sourcesWithCompositionIdentifier(const QString& compositionIdentifier) const {
    if (compositionIdentifier.isEmpty()) return {};
    return matching(sources(),
                    [&](const HYSource& source) { return source.compositionIdentifier() == compositionIdentifier; });
}

HYSourceRepository::Sources HYSourceRepository::placeholderSources() const {
    std::lock_guard lock(mutex_);
    return placeholders_;
}

quint64 HYSourceRepository::nextSourceNumberForSourceWithKindOfClass(const QString& className) const {
    quint64 highest = 0;
    for (const auto& source : sourcesWithMemberOfClass(className)) highest = std::max(highest, source->sourceNumber());
    return highest + 1;
}

QSet<QString> HYSourceRepository::sourceNames() const {
    QSet<QString> names;
    for (const auto& source : sources()) names.insert(source->name());
    return names;
}

QString HYSourceRepository::createUniqueSourceName(const QString& name) const {
    return uniqueStringByIncrementing(name,
                                      [names = sourceNames()](const QString& one) { return names.contains(one); });
}

void HYSourceRepository::insertSource(const Ref<HYSource>& source, const QString& groupIdentifier) {
    requireMainThread();
    if (!source->hideFromSourceRepository())
        return groups.insertAnywhere(source, groupIdentifier, SourceGroups::endPosition);
    if (sourceForIdentifier(source->identifier())) return;
    appendSource(source);
    announceAdded(source);
}

void HYSourceRepository::removeSource(Ref<HYSource> source) {
    requireMainThread();
    if (!removeObjectFromSourcesAtIndex(sources.indexOf(source))) return;
    groups.remove(source);
    announce(HYSourceRepositoryDidRemoveSourceNotification,
             {{HYSourceRepositoryNotificationSourceIdentifierKey, source->identifier()}});
    source->cleanup();
}

void HYSourceRepository::showHiddenSources() {
    requireMainThread();
    const Sources hidden =
        matching(sources(), [](const HYSource& source) { return source.hideFromSourceRepository(); });
    for (const auto& source : hidden) source->hideFromSourceRepository = false;
    groups.beginUpdates();
    groups.assignRemainingSourcesToSourceGroups();
    for (const auto& source : hidden) announceAdded(source);
    groups.endUpdates();
}

void HYSourceRepository::appendSource(const Ref<HYSource>& source) {
    requireMainThread();
    sourceWasConfigured(source);
    appendUnconfigured(source);
}

void HYSourceRepository::appendUnconfigured(const Ref<HYSource>& source) {
    {
        std::lock_guard lock(mutex_);
        sourcesDictionary_.insert(source->identifier(), source);
    }
    sources_.append(source);
}

void HYSourceRepository::sourceWasConfigured(const Ref<HYSource>& source) {
    undo.registerUndoObserversFor(source);
    if (!source->isPlaceholderSource()) return;
    std::lock_guard lock(mutex_);
    if (!placeholders_.contains(source)) placeholders_.append(source);
}

Ref<HYSource> HYSourceRepository::removeObjectFromSourcesAtIndex(int index) {
    requireMainThread();
    const Ref<HYSource> source = sources().value(index);
    if (!source) return nullptr;
    undo.unregisterUndoObserversFor(*source);
    {
        std::lock_guard lock(mutex_);
        sourcesDictionary_.remove(source->identifier());
        placeholders_.removeOne(source);
    }
    sources_.removeAt(index);
    return source;
}

void HYSourceRepository::removeSourcesAtIndexes(const QList<int>& indexes) {
    requireMainThread();
    const Sources before = sources();
    for (int index : indexes)
        if (const auto source = removeObjectFromSourcesAtIndex(sources.indexOf(before.value(index)))) source->cleanup();
}

void HYSourceRepository::determineSavingDependencies(QVariantMap& dependencies) const {
    const auto isAsProvided = [](const Ref<HYSource>& one) {
        const bool isEdited = !one->valueForKey("storedName").toString().isEmpty() || !one->filters.isEmpty();
        return (one->isApplicationProvided() && !isEdited) || one->isLayerProvided();
    };
    // One that is as it was provided is saved when somebody names it, which another one may do in its turn.
    for (Sources waiting = sources(); !waiting.isEmpty();) {
        const QSet<QString> named = namedSources(dependencies);
        const Sources asked = std::exchange(waiting, {});
        for (const auto& source : asked) {
            if (isAsProvided(source) && !named.contains(source->identifier())) {
                waiting.append(source);
                continue;
            }
            addSavingDependency(dependencies, sourcesKey, source->identifier());
            source->determineSavingDependencies(dependencies);
        }
        if (waiting.size() == asked.size()) break;
    }
    loader.addDependenciesOfUnmade(dependencies);
}

QVariantList HYSourceRepository::propertyListRepresentation(const QVariantMap& dependencies) const {
    const QSet<QString> named = namedSources(dependencies);
    QVariantList list;
    for (const auto& source : sources())
        if (named.contains(source->identifier())) list.append(source->dictionaryRepresentation());
    loader.insertUnmade(list);
    return list;
}

void HYSourceRepository::announce(const QString& name, const QVariantMap& userInfo) const {
    NotificationCenter::shared().post(name, this, userInfo);
    NotificationCenter::shared().post(HYSourceRepositorySourceMenuesNeedsUpdateNotification, this, userInfo);
}

void HYSourceRepository::announceAdded(const Ref<HYSource>& source) const {
    announce(HYSourceRepositoryDidAddSourceNotification,
             {{HYSourceRepositoryNotificationSourceKey, toVariant(source)},
              {HYSourceRepositoryNotificationSourceIdentifierKey, source->identifier()}});
}

} // namespace vela
