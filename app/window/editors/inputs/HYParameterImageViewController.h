#pragma once

#include "app/window/editors/inputs/SourceParameterViewController.h"

class QLabel;

namespace vela {

class Button;
class DraggedSources;
class HYImageParameterView;
class HYParameterMediaControlsViewController;
struct DragInfo;

// A source that is seen: its picture, on which others can be dropped, the pop-up, its summary, and its transport if it
// has one. What a composition shows, such as a text, is edited from here, too: its button sends "editSource:".
class HYParameterImageViewController : public SourceParameterViewController {
public:
    using SourceParameterViewController::SourceParameterViewController;

    void rendererDidChange() override;
    void detach() override;

protected:
    QWidget* loadView() override;
    SourceMenuOptions menuOptions() const override;
    void addOtherItems(PopUpButton& popUp) const override;

private:
    void updateMediaControls();
    bool processDragOperation(const DragInfo& drag, bool performActions);
    bool dropSource(const DraggedSources& dragged, bool performActions);
    bool dropFiles(const DragInfo& drag, bool performActions);

    HYImageParameterView* parameterImageView_ = nullptr;
    QLabel *summary_ = nullptr, *fileIcon_ = nullptr;
    Button* editButton_ = nullptr;
    Ref<HYParameterMediaControlsViewController> mediaControls_; // made when first needed
};

} // namespace vela
