#pragma once

#include "platform/ui/OutlineView.h"
#include "platform/ui/ViewController.h"

namespace vela {

class HYLayerSet;
class Popover;
class Show;

// Edits one layer set: its name and triggers, and for each layer of the show what a recall does to it. It keeps no
// copy, and moves on to the one that undo puts in the set's place.
class HYLayerSetEditorViewController : public ViewController, public OutlineSource {
public:
    HYLayerSetEditorViewController(const Ref<Show>& show, const Ref<HYLayerSet>& layerSet);

    Property<Ref<HYLayerSet>> layerSet;
    OutlineView* tableView = nullptr;
    // The one that shows it, which a button turns into a window. It closes with the show.
    void setPopover(const Ref<Popover>& popover);

    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override;
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override;
    int heightOf(const Ref<Object>& item) override;
    bool isSelectable(const Ref<Object>&) override { return false; }

protected:
    void setup() override;
    QWidget* loadView() override;

private:
    QWidget* makeForm();
    void scheduleUpdate();
    void updateLayerSettingList();

    const Weak<Show> show_;
    Weak<Popover> popover_;
    QWidget* header_ = nullptr; // a window has its own
    std::vector<Token> tokens_, rowTokens_;
};

} // namespace vela
