#pragma once

#include "app/window/columns/MonitorViewController.h"

namespace vela {

class Button;
class HYAudioMixConfiguration;
class UndoManager;

// What is on air: the program's picture, and below it mute, fader and dynamics of the program mix. Changes of the last
// two can be undone, wherever they were made.
class HYProgramViewController : public MonitorViewController {
public:
    using MonitorViewController::MonitorViewController;
    void cleanup() override;

protected:
    void setup() override;
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    QWidget* makeSoundStrip();
    QWidget* makeFader();
    Button* makeDynamicsButton();
    Ref<HYAudioMixConfiguration> masterMix() const;
    Ref<UndoManager> undoManager() const;
    void masterVolumeDidChange(double before, double now);
    void masterDynamicsDidChange();
    void showMasterDynamicsSettingsPanel();
    void updateInfoText();

    QPointer<QWidget> masterDynamicsSettingsPanel_;
    bool dynamicsWereEnabled_ = false;
};

} // namespace vela
