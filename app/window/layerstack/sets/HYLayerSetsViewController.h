#pragma once

#include "platform/threads/Queue.h"
#include "platform/ui/OutlineView.h"
#include "platform/ui/ViewController.h"

namespace vela {

class Button;
class HYLayerSet;
class HYLayerSetManager;
class HYLayerSetTableCellView;
class HeaderStrip;
class Popover;
class Show;

inline const QString HYLayerSetPasteboardType = QStringLiteral("com.nemba.velaCast.HYLayerSet");

// The pane "Layer Sets": one row for each set of the show, which recalls it and opens its editor. The manager makes
// the steps of undo; they get their names here.
class HYLayerSetsViewController : public ViewController, public OutlineSource {
public:
    using Set = Ref<HYLayerSet>;
    explicit HYLayerSetsViewController(const Ref<Show>& show) : show_(show) {}

    OutlineView* tableView = nullptr;
    // Null while the set's row is not in sight.
    HYLayerSetTableCellView* cellFor(const Set& set) const;

    void addLayerSet();
    // Answers the editor's popover. One that is open already shakes.
    Ref<Popover> showSetEditor(const Set& set);
    // Closed, only the header is left.
    void setExpanded(bool isExpanded);

    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override;
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override;
    int heightOf(const Ref<Object>&) override;
    QList<DragItem> dragItemsFor(const QList<Ref<Object>>& items) override;
    DragOperations dragOperations() override { return DragMove; }
    DragOperation validateDrop(const DragInfo& info, DropPlace& place) override;
    bool acceptDrop(const DragInfo& info, const DropPlace& place) override;
    Menu* contextMenu(OutlineView& outline) override;

protected:
    void setup() override;
    QWidget* loadView() override;

private:
    Ref<HYLayerSetManager> manager() const;
    HYLayerSetTableCellView* newCell();
    void updateLayerSets();
    void selectionDidChange();
    void removeLayerSets(const QList<Ref<Object>>& items);
    void duplicateLayerSet(const Set& original);

    const Weak<Show> show_;
    HeaderStrip* header_ = nullptr;
    Button* minusButton_ = nullptr;
    QWidget* infoTextView_ = nullptr;
    QList<Set> layerSets_;                         // what the table shows
    QHash<QString, Ref<Popover>> layerSetEditors_; // by identifier: undo puts a copy in a set's place
    Token setsToken_;
};

} // namespace vela
