#pragma once

#include "app/window/editors/inputs/HYParameterViewController.h"

namespace vela {

class PopUpButton;

// Picks one of the user's accounts that the composition allows for the input.
class HYParameterAccountViewController : public HYParameterViewController {
public:
    using HYParameterViewController::HYParameterViewController;
    void rendererDidChange() override { updateSelectedItem(); }

protected:
    QWidget* loadView() override;

private:
    void createAccountsDropDownMenu();
    void updateSelectedItem();
    void changeParameter(const ActionSender& item);

    QPointer<PopUpButton> parameterButton_;
};

} // namespace vela
