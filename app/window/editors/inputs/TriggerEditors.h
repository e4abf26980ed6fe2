#pragma once

#include "app/base/uikit/controls/buttons/HYButtonWithContextMenu.h"
#include "app/window/editors/inputs/HYParameterViewController.h"

// The editors of what is fired or flipped while the show runs.

namespace vela {

class HYThemeSRRecorderControl;

// A button beside the recorder of its hot key, which belongs to the layer and so to all its variants.
class TriggerParameterViewController : public HYParameterViewController, public HYButtonWithContextMenuDelegate {
public:
    using HYParameterViewController::HYParameterViewController;

    Menu* buttonWithContextMenu(Button& button, Menu* menu, QContextMenuEvent& event) override;

protected:
    QWidget* fillRow(FormRow* row, HYButtonWithContextMenu* button);

private:
    HYThemeSRRecorderControl* makeRecorder();
};

// Turns its input on for one frame.
class HYParameterSignalViewController : public TriggerParameterViewController {
public:
    using TriggerParameterViewController::TriggerParameterViewController;
    void addRemoteControlItems(QMenu& menu, const QString& displayName) const override;

protected:
    QWidget* loadView() override;
};

class HYParameterBooleanViewController : public TriggerParameterViewController {
public:
    using TriggerParameterViewController::TriggerParameterViewController;
    void addRemoteControlItems(QMenu& menu, const QString& displayName) const override;

protected:
    QWidget* loadView() override;
};

} // namespace vela
