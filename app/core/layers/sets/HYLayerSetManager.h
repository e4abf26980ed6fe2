#pragma once

#include "app/core/layers/sets/HYLayerSet.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYTriggerEvent;
class Show;

// The layer sets of a show, in their order, with the undo of their changes; whoever makes a change names its step.
// Changed on the main thread or while the show is read, read from any.
class HYLayerSetManager : public Object {
public:
    using Set = Ref<HYLayerSet>;

    explicit HYLayerSetManager(const Ref<Show>& show) : show_(show) {}
    // Lets go of all sets, without undo.
    void cleanup();

    QList<Set> layerSets() const { return layerSets_; } // observed by this name
    Set layerSetForIdentifier(const QString& identifier) const;

    // With a name that no other has, and not inserted. The last two are null when the show is gone.
    Set createEmptyLayerSet(); // only tests call it
    Set createLayerSetFromCurrentLayerStack();
    // Has the members, but not the triggers.
    Set createDuplicateOfLayerSet(const HYLayerSet& original);

    // Nothing happens for an index that the list does not have. `to` is the set's index afterwards.
    void insertLayerSet(const Set& set, int index);
    void appendLayerSet(const Set& set) { insertLayerSet(set, int(layerSets().size())); }
    void removeLayerSetAt(int index);
    void removeLayerSet(const Set& set) { removeLayerSetAt(int(layerSets().indexOf(set))); }
    void moveLayerSet(int from, int to);

    // Recalls every set that the event triggers; whether there was one.
    bool performTriggerEvent(const HYTriggerEvent& event);
    // Runs the block on the main thread. All that it asks of layers changes in one frame of the program, which may come
    // a moment later.
    void synchronizeWithRenderingEngine(Block block);

    QVariantList dictionaryRepresentations() const;
    // Replaces the list, after the layers were read. A record that gives no set is kept and written back.
    void restoreWithDictionaryRepresentations(const QVariantList& records);

protected:
    void setup() override;

private:
    Set makeSet(const QString& name, const QString& annotation, const QList<HYLayerSet::Member>& members);
    Set decode(const QVariantMap& record);
    void store(const QList<Set>& sets);
    void post(const QString& name, const Set& set) const;
    void registerUndo(std::function<void(HYLayerSetManager&)> action, const QString& subject = {});
    void registerLayerSetChange(const HYLayerSet& set);
    void restoreLayerSet(const QVariantMap& snapshot);

    const Weak<Show> show_;
    Property<QList<Set>> layerSets_{this, "layerSets"};
    Property<QMap<int, QVariant>> unmadeSets_{this, "unmadeSets"}; // by their place in the stored list
    Token changeToken_;
};

// Posted by the manager after each change of its list.
inline const QString HYLayerSetsChanged = QStringLiteral("HYLayerSetsChanged");
// Posted with the show as sender. The user info has the set.
inline const QString HYDocumentDidAddLayerSetNotification = QStringLiteral("HYDocumentDidAddLayerSetNotification");
inline const QString HYDocumentWillRemoveLayerSetNotification =
    QStringLiteral("HYDocumentWillRemoveLayerSetNotification");
inline const QString HYDocumentDidRemoveLayerSetNotification =
    QStringLiteral("HYDocumentDidRemoveLayerSetNotification");
inline const QString HYDocumentLayerSetUserInfoKey = QStringLiteral("HYDocumentLayerSetUserInfoKey");

} // namespace vela
