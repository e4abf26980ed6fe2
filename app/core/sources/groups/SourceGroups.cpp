#include "app/core/sources/groups/SourceGroups.h"

#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

namespace {

qsizetype limited(quint64 position, const HYSourceGroup& group) {
    return qsizetype(std::min(position, quint64(group.sources.size())));
}

// Where the copy of a source wants to be.
struct PlacementRequest {
    QString group, source, original;
};

std::optional<PlacementRequest> lastPlacementRequest(const QVariantList& propertyList) {
    std::optional<PlacementRequest> request;
    for (const QVariant& entry : propertyList) {
        const QVariantMap dictionary = entry.toMap();
        const auto group = stringValue(dictionary.value(HYSourceCustomGroupIdentifier)),
                   source = stringValue(dictionary.value(HYSourceIdentifierKey)),
                   original = stringValue(dictionary.value(HYSourceDuplicatedFromSourceIdentifier));
        if (group && source && original) request = {*group, *source, *original};
    }
    return request;
}

} // namespace

void SourceGroups::beginUpdates() {
    requireMainThread();
    repository_.undo.registerUndo([](HYSourceRepository& repository) { repository.groups.endUpdates(); });
    if (++batchUpdateCounter_ == 1)
        NotificationCenter::shared().post(HYSourceRepositoryWillBeginUpdatesNoficiation, &repository_);
}

void SourceGroups::endUpdates() {
    requireMainThread();
    repository_.undo.registerUndo([](HYSourceRepository& repository) { repository.groups.beginUpdates(); });
    if (--batchUpdateCounter_ != 0) return;
    purgeGroups();
    NotificationCenter::shared().post(HYSourceRepositoryDidEndUpdatesNoficiation, &repository_);
}

void SourceGroups::insert(const Ref<HYSource>& source, const HYSourceGroup& group, quint64 position) {
    requireMainThread();
    if (indexOfGroup(group.groupItem->identifier) >= 0) insertAnywhere(source, group.groupItem->identifier, position);
}

void SourceGroups::insertAnywhere(const Ref<HYSource>& source, const QString& groupIdentifier, quint64 position) {
    if (!repository_.sourceForIdentifier(source->identifier()))
        repository_.appendSource(source);
    else if (placeOf(source))
        return;

    qsizetype index = indexOfGroup(groupIdentifier);
    if (index < 0) index = groupForInsertingSource(source->category());
    groups_[index].sources.insert(limited(position, groups_[index]), source);
    repository_.undo.registerUndoOfInsertion(*source);
    repository_.announceAdded(source);
}

void SourceGroups::move(const Ref<HYSource>& source, const HYSourceGroup& group, quint64 position) {
    requireMainThread();
    const auto from = placeOf(source);
    const qsizetype to = indexOfGroup(group.groupItem->identifier);
    if (!from || to < 0) return;

    const Ref<HYSource> moved = groups_[from->group].sources.takeAt(from->position);
    groups_[to].sources.insert(limited(position, groups_[to]), moved);
    repository_.undo.registerUndo(*moved, [before = HYSourceGroup{groups_[from->group].groupItem},
                                           from](HYSourceRepository& repository, const Ref<HYSource>& found) {
        repository.groups.move(found, before, quint64(from->position));
    });
    purgeGroups();
    repository_.announce(HYSourceRepositoryDidMoveSourceNotification,
                         {{HYSourceRepositoryNotificationSourceIdentifierKey, moved->identifier()}});
}

void SourceGroups::remove(const Ref<HYSource>& source) {
    const auto place = placeOf(source);
    if (!place) return;

    groups_[place->group].sources.removeAt(place->position);
    repository_.undo.registerUndo([stored = source->dictionaryRepresentation(),
                                   isApplicationProvided = bool(source->isApplicationProvided()),
                                   isLayerProvided = bool(source->isLayerProvided()),
                                   group = groups_[place->group].groupItem->identifier,
                                   position = quint64(place->position)](HYSourceRepository& repository) {
        for (const auto& made : repository.loader.addSourcesFromPropertyList({stored}, {.keepsNames = true}).added) {
            made->isApplicationProvided = isApplicationProvided;
            made->isLayerProvided = isLayerProvided;
            repository.groups.insertAnywhere(made, group, position);
        }
    });
    purgeGroups();
}

void SourceGroups::purgeGroups() {
    if (batchUpdateCounter_ != 0) return;
    const qsizetype before = groups_.size();
    for (qsizetype index = before; index-- > 0;)
        if (groups_[index].groupItem->isProvided() && groups_[index].sources.isEmpty()) takeGroup(index);
    if (groups_.size() != before) repository_.announce(HYSourceRepositoryDidModifySourceGroupsNotification);
}

void SourceGroups::takeGroup(qsizetype index) {
    repository_.undo.registerUndo([group = groups_.takeAt(index), index](HYSourceRepository& repository) {
        repository.groups.insertGroup(group, int(index));
    });
}

HYSourceGroup SourceGroups::addNewSourceGroupAt(int index) {
    requireMainThread();
    const HYSourceGroup group{makeGroupItem(QStringLiteral("New Group"))};
    insertGroup(group, index);
    return group;
}

void SourceGroups::insertGroup(const HYSourceGroup& group, int index) {
    requireMainThread();
    if (groups_.contains(group)) return;
    groups_.insert(std::clamp<qsizetype>(index, 0, groups_.size()), group);
    repository_.undo.registerUndo([head = HYSourceGroup{group.groupItem}](HYSourceRepository& repository) {
        repository.groups.removeGroup(head);
    });
    repository_.announce(HYSourceRepositoryDidModifySourceGroupsNotification);
}

void SourceGroups::removeGroup(const HYSourceGroup& group) {
    requireMainThread();
    const qsizetype index = groups_.indexOf(group);
    if (index < 0 || !groups_[index].sources.isEmpty()) return;
    takeGroup(index);
    repository_.announce(HYSourceRepositoryDidModifySourceGroupsNotification);
}

void SourceGroups::moveGroup(const HYSourceGroup& group, int index) {
    requireMainThread();
    const qsizetype from = groups_.indexOf(group);
    if (from < 0) return;
    repository_.undo.registerUndo([head = HYSourceGroup{group.groupItem}, from](HYSourceRepository& repository) {
        repository.groups.moveGroup(head, int(from));
    });
    groups_.move(from, std::clamp<qsizetype>(index, 0, groups_.size() - 1));
    repository_.announce(HYSourceRepositoryDidModifySourceGroupsNotification);
}

Ref<HYSourceGroupItem> SourceGroups::makeGroupItem(const HYSourceGroupType& type) const {
    return make<HYSourceGroupItem>(type, undoManagerGetter());
}

HYSourceGroupItem::UndoManagerGetter SourceGroups::undoManagerGetter() const {
    return [weak = weakOf(&repository_)] {
        const auto repository = weak.lock();
        return repository ? repository->undoManager() : nullptr;
    };
}

QVariantList SourceGroups::dictionaryRepresentationOfStructure() const {
    QVariantList structure;
    for (HYSourceGroup group : groups_) {
        group.unmadeSources.removeIf(
            [this](const auto& member) { return !repository_.loader.isUnmade(member.second); });
        structure.append(group.dictionaryRepresentation());
    }
    return structure;
}

void SourceGroups::restoreStructureWithDictionaryRepresentations(const QVariant& structure) {
    requireMainThread();
    if (const auto list = listValue(structure)) {
        if (auto decoded = decodeGroups(*list))
            groups_ = *decoded;
        else
            velaLog(LogSources, 1,
                    "ERROR: Deserializing source groups failed with error " + decoded.error().localizedDescription());
    }
    assignRemainingSourcesToSourceGroups();
}

Result<QList<HYSourceGroup>> SourceGroups::decodeGroups(const QVariantList& structure) const {
    QList<HYSourceGroup> groups;
    QSet<QString> placed;
    for (const QVariant& entry : structure) {
        const QVariantMap stored = entry.toMap();
        const auto item = HYSourceGroupItem::fromDictionary(stored.value("groupItem").toMap(), undoManagerGetter());
        const auto identifiers = stringListValue(stored.value("sources"));
        if (!item) return item.error();
        if (!identifiers) return sourceGroupDecodingError("sources");

        HYSourceGroup group{*item};
        if (groups.contains(group)) return sourceGroupDecodingError("identifier");
        for (const QString& identifier : *identifiers) {
            if (placed.contains(identifier)) continue;
            placed.insert(identifier);
            restoreMember(group, identifier);
        }
        groups.append(group);
    }
    return groups;
}

void SourceGroups::restoreMember(HYSourceGroup& group, const QString& identifier) const {
    if (const auto source = repository_.sourceForIdentifier(identifier)) return group.sources.append(source);
    if (repository_.loader.isUnmade(identifier))
        group.unmadeSources.append({group.sources.size() + group.unmadeSources.size(), identifier});
    velaLog(LogSources, 1,
            QStringLiteral("ERROR: Source with identifier %1 not found while decoding HYSourceGroup named %2")
                .arg(identifier, group.groupItem->name()));
}

void SourceGroups::assignRemainingSourcesToSourceGroups(const QVariantList& propertyList) {
    const auto request = lastPlacementRequest(propertyList);
    QSet<const HYSource*> placed;
    for (const HYSourceGroup& group : std::as_const(groups_))
        for (const auto& source : group.sources) placed.insert(source.get());

    for (const auto& source : repository_.sources()) {
        if (source->hideFromSourceRepository() || placed.contains(source.get())) continue;
        const qsizetype wanted = request && request->source == source->identifier() ? indexOfGroup(request->group) : -1;
        if (wanted >= 0)
            groups_[wanted].addSource(source, request->original);
        else
            groups_[groupForInsertingSource(source->category())].sources.append(source);
    }
}

qsizetype SourceGroups::groupForInsertingSource(HYSourceCategory category) {
    const HYSourceGroupType type = category;
    for (qsizetype index = 0; index < groups_.size(); ++index)
        if (groups_[index].groupItem->type() == type) return index;

    qsizetype index = 0;
    while (index < groups_.size() && groups_[index].groupItem->precedes(type)) ++index;
    groups_.insert(index, HYSourceGroup{makeGroupItem(type)});
    return index;
}

qsizetype SourceGroups::indexOfGroup(const QString& identifier) const {
    for (qsizetype index = 0; index < groups_.size(); ++index)
        if (groups_[index].groupItem->identifier == identifier) return index;
    return -1;
}

std::optional<SourceGroups::Place> SourceGroups::placeOf(const Ref<HYSource>& source) const {
    for (qsizetype index = 0; index < groups_.size(); ++index)
        if (const qsizetype position = groups_[index].sources.indexOf(source); position >= 0)
            return Place{index, position};
    return std::nullopt;
}

} // namespace vela
