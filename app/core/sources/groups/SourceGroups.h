#pragma once

#include "app/core/sources/groups/HYSourceGroup.h"

namespace vela {

class HYSourceRepository;

// How the visible sources of a repository are arranged. Provided groups come when a source needs one and go when they
// are empty; custom ones stay until they are removed. Changes register their undo, without a name, and are announced by
// the repository. A group that is handed in only says which one is meant; with one that is not in the list nothing
// happens. On the main thread, or the one that reads the show.
class SourceGroups {
public:
    // Any position beyond a list means its end.
    static constexpr quint64 endPosition = 0xFFFFFFFFFFFFFFFE;

    explicit SourceGroups(HYSourceRepository& repository) : repository_(repository) {}

    QList<HYSourceGroup> sourceGroups() const { return groups_; }

    // Batches nest. Empty groups stay until the outermost ends; undo replays a batch as a batch.
    void beginUpdates();
    void endUpdates();

    // Puts a source into a group, and into the repository unless it is there. If it has a group, it stays in that.
    void insert(const Ref<HYSource>& source, const HYSourceGroup& group, quint64 position);
    // The position is counted without the source.
    void move(const Ref<HYSource>& source, const HYSourceGroup& group, quint64 position);

    // An empty custom one, named "New Group".
    HYSourceGroup addNewSourceGroupAt(int index);
    void insertGroup(const HYSourceGroup& group, int index);
    // Only when it is empty.
    void removeGroup(const HYSourceGroup& group);
    // The index is counted without the group.
    void moveGroup(const HYSourceGroup& group, int index);
    // A head whose renaming is undone with this show.
    Ref<HYSourceGroupItem> makeGroupItem(const HYSourceGroupType& type) const;

    QVariantList dictionaryRepresentationOfStructure() const;
    // After the sources are read; takes "sourceGroups" as it was stored. When that is absent or damaged, the groups
    // stay as they are. Then the remaining sources are assigned.
    void restoreStructureWithDictionaryRepresentations(const QVariant& structure);
    // Each visible source without a group goes into that of its category, without undo or notification. A duplicate
    // whose dictionary has the three keys below goes under its original.
    void assignRemainingSourcesToSourceGroups(const QVariantList& propertyList = {});

private:
    friend class HYSourceRepository;
    struct Place {
        qsizetype group, position;
    };

    // Into the group of its category when there is no such group.
    void insertAnywhere(const Ref<HYSource>& source, const QString& groupIdentifier, quint64 position);
    void remove(const Ref<HYSource>& source);
    void purgeGroups();
    void takeGroup(qsizetype index);
    qsizetype groupForInsertingSource(HYSourceCategory category);
    qsizetype indexOfGroup(const QString& identifier) const; // -1 without one
    std::optional<Place> placeOf(const Ref<HYSource>& source) const;
    HYSourceGroupItem::UndoManagerGetter undoManagerGetter() const;
    Result<QList<HYSourceGroup>> decodeGroups(const QVariantList& structure) const;
    void restoreMember(HYSourceGroup& group, const QString& identifier) const;

    HYSourceRepository& repository_;
    QList<HYSourceGroup> groups_;
    qint64 batchUpdateCounter_ = 0;
};

inline const QString HYSourceCustomGroupIdentifier = QStringLiteral("customGroupIdentifier");
inline const QString HYSourceIdentifierKey = QStringLiteral("identifier");
inline const QString HYSourceDuplicatedFromSourceIdentifier = QStringLiteral("duplicatedFromSourceIdentifier");

} // namespace vela
