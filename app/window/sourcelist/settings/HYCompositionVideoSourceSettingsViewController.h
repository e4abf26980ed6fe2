#pragma once

#include "app/window/sourcelist/settings/HYFileReferenceSourceSettingsViewController.h"

namespace vela {

class Button;

// The size in which a composition source is drawn, and the way to its parameters and its help.
class HYCompositionVideoSourceSettingsViewController : public HYFileReferenceSourceSettingsViewController {
public:
    HYCompositionVideoSourceSettingsViewController();
    void updateView() override;

protected:
    QWidget* loadView() override;

private:
    void handleRenderSizeSelection();
    void showCompositionParameters();

    PopUpButton* renderSizeSelectionPopupButton_ = nullptr;
    FormRow *sizeRow_ = nullptr, *widthRow_ = nullptr, *heightRow_ = nullptr;
    Button *actionButton_ = nullptr, *helpButton_ = nullptr;
};

} // namespace vela
