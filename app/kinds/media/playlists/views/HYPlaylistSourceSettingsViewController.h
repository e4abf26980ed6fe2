#pragma once

#include "app/window/sourcelist/HYSourceSettingsViewController.h"
#include "platform/ui/OutlineView.h"

class QLabel;

namespace vela {

class Button;
class Form;
class HYPlaylistSource;
class PopUpButton;

// Holds the identifier of the playlist.
inline const QString HYPlaylistItemDragType = QStringLiteral("HYPlaylistItemDragType");

// The settings of a playlist: the table of its items, which takes files and is ordered by dragging, and its modes.
class HYPlaylistSourceSettingsViewController : public HYSourceSettingsViewController, public OutlineSource {
public:
    HYPlaylistSourceSettingsViewController();
    void updateView() override;

    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override;
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override;
    int heightOf(const Ref<Object>&) override;
    QList<DragItem> dragItemsFor(const QList<Ref<Object>>& items) override;
    DragOperations dragOperations() override { return DragMove; }
    DragOperation validateDrop(const DragInfo& info, DropPlace& place) override;
    bool acceptDrop(const DragInfo& info, const DropPlace& place) override;

protected:
    QWidget* loadView() override;
    void viewDidDisappear() override;

private:
    Ref<HYPlaylistSource> playlist() const;
    void addTable(Form& form);
    void selectionDidChange();
    int rowOfButton(const ActionSender& sender) const;
    void addFiles();

    OutlineView* playlistTableView_ = nullptr;
    QList<Weak<Object>> dragged_; // others may change the list meanwhile
    Button* removeButton_ = nullptr;
    QLabel* metadataLabel_ = nullptr;
    PopUpButton* fileReferenceModeView_ = nullptr;
};

} // namespace vela
