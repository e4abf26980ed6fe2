#pragma once

#include "app/window/sourcelist/HYSourceSettingsViewController.h"

namespace vela {

class Form;
class FormRow;
class PopUpButton;

// The settings of a source that plays a file: how the show keeps the file, and a menu to reload, reveal and relocate
// it. That is all for images; other kinds build their form around `addFileRow`.
class HYFileReferenceSourceSettingsViewController : public HYSourceSettingsViewController {
public:
    HYFileReferenceSourceSettingsViewController();
    void updateView() override;

protected:
    QWidget* loadView() override;
    FormRow& addFileRow(Form& form);
    // Offers to relocate a file that is gone.
    void revealInFinder();

private:
    void changeFileReferenceMode();
    void showFileActionMenu(QWidget* button);
    void chooseNewOriginalFile();

    FormRow* fileRow_ = nullptr;
    PopUpButton* fileReferenceModeView_ = nullptr;
};

// A menu whose items stand for the numbers of HYFileReferenceMode.
PopUpButton* fileReferenceModePopUp();

} // namespace vela
