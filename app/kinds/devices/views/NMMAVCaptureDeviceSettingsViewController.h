#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class Form;
class FormRow;
class NMMAVCaptureDevice;
class PopUpButton;

// Input, format, rate, pixel aspect and the automatic controls of one camera, which is the represented object. It
// follows what is changed elsewhere, and has no undo.
class NMMAVCaptureDeviceSettingsViewController : public ViewController {
protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    struct Entry {
        QString title; // empty for a line
        bool isChosen = false;
        std::function<void()> choose;
    };
    using Entries = std::vector<Entry>;
    struct Menu {
        PopUpButton* button;
        FormRow* row;
        std::function<Entries()> list;
        Entries entries;
    };

    void addMenu(Form& form, const QString& label, const QString& name, std::function<Entries()> list);
    void updateMenus();
    static Entries inputSources(NMMAVCaptureDevice& device);
    static Entries formats(NMMAVCaptureDevice& device);
    static Entries frameRates(NMMAVCaptureDevice& device);
    static Entries pixelAspectRatios(NMMAVCaptureDevice& device);
    static Entries modes(NMMAVCaptureDevice& device, int control);

    std::vector<Menu> menus_;
    std::vector<Token> observers_;
};

} // namespace vela
