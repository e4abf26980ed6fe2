#pragma once

#include "app/core/sources/HYSource.h"
#include "app/core/sources/groups/SourceGroups.h"
#include "app/core/sources/repository/SourceLoader.h"
#include "app/core/sources/repository/SourceUndo.h"
#include "app/core/sources/repository/SourceUses.h"

#include <QHash>

namespace vela {

class HYUndoManager;
class Show;

// All sources of a show, the hidden ones too, in the order in which they came. Lookups are safe from any thread. It is
// changed by the thread that reads the show, and after that by the main thread.
class HYSourceRepository : public Object {
    ListProperty<Ref<HYSource>> sources_{this, "sources"};

public:
    using Sources = QList<Ref<HYSource>>;

    explicit HYSourceRepository(const Ref<Show>& show);
    ~HYSourceRepository() override;
    // Cleans up every source, once. They stay in the list.
    void cleanup();

    SourceLoader loader{*this};
    SourceGroups groups{*this};
    SourceUndo undo{*this};
    SourceUses uses{*this};

    // Null when the show is gone.
    Ref<Show> document() const { return show_.lock(); }
    // Null then too, and while the show registers no undo.
    Ref<HYUndoManager> undoManager() const;

    const ListProperty<Ref<HYSource>>& sources = sources_;
    // Finds a source, the None source too, which no repository holds. Null for an unknown one.
    Ref<HYSource> sourceForIdentifier(const QString& identifier) const;
    // The sources that derive from a class or an interface.
    template <typename T> QList<Ref<T>> sourcesWithKindOfClass() const {
        QList<Ref<T>> found;
        for (const auto& source : sources())
            if (auto match = std::dynamic_pointer_cast<T>(source)) found.append(std::move(match));
        return found;
    }
    Sources sourcesWithMemberOfClass(const QString& className) const;
    Sources sourcesWithCompositionIdentifier(const QString& compositionIdentifier) const; // nobody calls it yet
    // Without a search through the others.
    Sources placeholderSources() const;

    // One more than the highest among the sources of exactly that class.
    quint64 nextSourceNumberForSourceWithKindOfClass(const QString& className) const;
    // The name itself, or with a number that no source has yet.
    QString createUniqueSourceName(const QString& name) const;

    // Adds a new source at the end of that group or, without one, of the group of its category; with undo. A hidden
    // source gets neither group nor undo.
    void insertSource(const Ref<HYSource>& source, const QString& groupIdentifier = {});
    // Removes it and cleans it up, whoever uses it (see `SourceUses::tryRemove`). Undo makes it anew from its
    // dictionary.
    void removeSource(Ref<HYSource> source);
    void showHiddenSources();

    // The list alone: no group, no undo, no notification. The identifier must be free.
    void appendSource(const Ref<HYSource>& source);
    // Null beyond the end. The source is left as it is.
    Ref<HYSource> removeObjectFromSourcesAtIndex(int index);
    // Cleans them up, too.
    void removeSourcesAtIndexes(const QList<int>& indexes);

    // Adds to "sources" all that the user put into the show, and lets these and the ones named there already add what
    // they need. So call it after the layers'.
    void determineSavingDependencies(QVariantMap& dependencies) const;
    // The dictionaries of those under "sources" in the list's order, and of those that could not be made.
    QVariantList propertyListRepresentation(const QVariantMap& dependencies) const;

    // Posts one of the notifications below, and then that the menus need an update.
    void announce(const QString& name, const QVariantMap& userInfo = {}) const;
    void announceAdded(const Ref<HYSource>& source) const;

private:
    friend class SourceListLoad;
    QSet<QString> sourceNames() const;
    void appendUnconfigured(const Ref<HYSource>& source);
    // Only now is it known whether the source is hidden, or a placeholder.
    void sourceWasConfigured(const Ref<HYSource>& source);

    const Weak<Show> show_;
    std::atomic<bool> cleanedUp_ = false;

    mutable std::mutex mutex_; // for the rest
    QHash<QString, Ref<HYSource>> sourcesDictionary_;
    Sources placeholders_;
};

// Posted with the repository as sender.
inline const QString HYSourceRepositoryWillBeginUpdatesNoficiation =
    QStringLiteral("HYSourceRepositoryWillBeginUpdatesNoficiation");
inline const QString HYSourceRepositoryDidEndUpdatesNoficiation =
    QStringLiteral("HYSourceRepositoryDidEndUpdatesNoficiation");
// With the source and its identifier.
inline const QString HYSourceRepositoryDidAddSourceNotification =
    QStringLiteral("HYSourceRepositoryDidAddSourceNotification");
// With the identifier, these two.
inline const QString HYSourceRepositoryDidRemoveSourceNotification =
    QStringLiteral("HYSourceRepositoryDidRemoveSourceNotification");
inline const QString HYSourceRepositoryDidMoveSourceNotification =
    QStringLiteral("HYSourceRepositoryDidMoveSourceNotification");
inline const QString HYSourceRepositoryDidModifySourceGroupsNotification =
    QStringLiteral("HYSourceRepositoryDidModifySourceGroupsNotification");
// Follows each of the four above, with the same user info.
inline const QString HYSourceRepositorySourceMenuesNeedsUpdateNotification =
    QStringLiteral("HYSourceRepositorySourceMenuesNeedsUpdateNotification");
// Around the making of sources for files; the second one has them under "sources".
inline const QString HYSourceRepositoryWillAddMultipleSourcesNotification =
    QStringLiteral("HYSourceRepositoryWillAddMultipleSourcesNotification");
inline const QString HYSourceRepositoryDidAddMultipleSourcesNotification =
    QStringLiteral("HYSourceRepositoryDidAddMultipleSourcesNotification");

inline const QString HYSourceRepositoryNotificationSourceKey = QStringLiteral("source");
inline const QString HYSourceRepositoryNotificationSourceIdentifierKey = QStringLiteral("sourceIdentifier");
inline const QString HYSourceRepositoryNotificationSourcesKey = QStringLiteral("sources");

} // namespace vela
