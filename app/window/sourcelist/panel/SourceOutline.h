#pragma once

#include "app/core/sources/groups/HYSourceGroup.h"
#include "app/window/sourcelist/HYSourceSettingsViewController.h"
#include "platform/ui/OutlineView.h"

namespace vela {

class HYSourceRepository;
class HYSourceRepositoryCellView;
class HYSourceRepositoryCellViewDelegate;
class HYSourceRepositoryOutlineView;
struct Notification;

// The rows of the sources panel: follows the repository, gives groups and sources their cells, and keeps one settings
// controller for each source that has been open. A batch of changes is one update.
class SourceOutline : public Object, public OutlineSource, public HYSourceSettingsViewControllerDelegate {
public:
    SourceOutline(const Ref<Show>& show, HYSourceRepositoryOutlineView* view);
    // Fills the view, when the cells' delegate is set.
    void start();
    void cleanup();

    const QPointer<HYSourceRepositoryOutlineView> view;
    Weak<HYSourceRepositoryCellViewDelegate> cellDelegate;
    QPointer<Menu> menu; // shown at a right click

    QList<HYSourceGroup> groups() const;
    // A group stands for all of its sources.
    QList<Ref<HYSource>> sourcesFromItems(const QList<Ref<Object>>& items) const;
    void toggleGroupExpanded(const Ref<Object>& groupItem);
    // Brings the item's row into sight; null when it has none.
    QWidget* revealCell(const Ref<Object>& item);

    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override;
    bool isExpandable(const Ref<Object>& item) override;
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override;
    int heightOf(const Ref<Object>& item) override;
    QList<DragItem> dragItemsFor(const QList<Ref<Object>>& items) override;
    DragOperation validateDrop(const DragInfo& info, DropPlace& place) override;
    bool acceptDrop(const DragInfo& info, const DropPlace& place) override;
    Menu* contextMenu(OutlineView&) override;
    void initialInspectorHeightDidChange(HYSourceSettingsViewController& controller) override;

private:
    struct Listed {
        Ref<HYSource> source;
        std::optional<Ref<HYSourceSettingsViewController>> settings; // null for a kind that has none
        std::vector<Token> observers;
    };

    void reactToSourceRepositoryChange(const Notification& notification);
    void showChanges();
    void forgetRemovedSources();
    void selectionDidChange();
    void expansionDidChange();
    void visualizeDropTarget(const Ref<Object>& groupItem);
    void updateInfoTextView();

    Listed& listed(const Ref<HYSource>& source);
    // Null while the source is closed.
    QWidget* shownSettings(const Ref<HYSource>& source);
    void updateCell(const Ref<HYSource>& source);

    const Weak<Show> show_;
    std::map<const HYSource*, Listed> listed_;
    std::vector<Token> observers_;
    QWidget* infoTextView_ = nullptr;
    QString sourceToSelect_, sourceToReveal_; // identifiers, until the changes are shown
    bool isInBatch_ = false, hasChanges_ = false, hasRemovals_ = false, isShowingChanges_ = false;
};

} // namespace vela
