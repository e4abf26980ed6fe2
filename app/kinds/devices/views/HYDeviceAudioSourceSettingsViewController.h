#pragma once

#include "app/window/sourcelist/HYSourceSettingsViewController.h"
#include "platform/frames/SampleBuffer.h"

namespace vela {

class Button;
class Form;
class HYDevice;
class PopUpButton;

// The device, channels, gain and dynamics of a source that plays a capture device; the base of the settings of those
// that show one too. The source is read by its keys, so the fake camera has them as well.
class HYDeviceAudioSourceSettingsViewController : public HYSourceSettingsViewController {
public:
    HYDeviceAudioSourceSettingsViewController();
    void updateView() override;

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;
    void popoverWillClose() override;
    // Above those for the sound.
    virtual void addVideoRows(Form&) {}

    // A menu of devices, which sends the first action with the chosen one, and a button for its own settings.
    struct DeviceRow {
        PopUpButton* menu = nullptr;
        Button* settings = nullptr;
    };
    DeviceRow addDeviceRow(Form& form, const QString& label, const QString& changeAction,
                           const QString& settingsAction);
    void fillMenu(const DeviceRow& row, QList<Ref<HYDevice>> devices, const Ref<HYDevice>& selected,
                  const QString& noDeviceText);
    // True when the choice was the menu's last entry, which is no device but opens the NDI settings.
    bool openNDISettings(const ActionSender& choice);
    Ref<HYDevice> deviceForKey(const QString& key) const;
    // Under "audioDevice", for one; null for none.
    void choose(const QString& key, const std::optional<Ref<HYDevice>>& device);
    // A second call for the same button closes the popover.
    void togglePopup(const Ref<ViewController>& content, QWidget* button);
    void showSettingsOfCamera(const Ref<HYDevice>& device, QWidget* button);

private:
    void updateSelectedAudioDeviceParameterViews();
    void changeAudioInputChannel(bool isLeft, int channel);
    void showEffectsSettings();
    void sharedEffectInfoButtonClicked();

    DeviceRow audio_;
    PopUpButton *leftChannel_ = nullptr, *rightChannel_ = nullptr;
    Button *effectsButton_ = nullptr, *sharedInfoButton_ = nullptr;
    QWidget* sharedRow_ = nullptr;
    const QWidget* popoverButton_ = nullptr;
    std::vector<Token> observers_;
};

} // namespace vela
