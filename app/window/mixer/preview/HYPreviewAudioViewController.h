#pragma once

#include "platform/ui/ViewController.h"

class QAbstractButton;

namespace vela {

class HYAudioControl;
class PopUpButton;
class PreviewLevels;
class PreviewPlayer;

// Where a preview's monitor keeps its settings.
class HYPreviewAudioPersistenceDataSource {
public:
    virtual ~HYPreviewAudioPersistenceDataSource() = default;
    virtual bool isMuted() const = 0;
    virtual void setMuted(bool isMuted) = 0;
    virtual QString audioDeviceUID() const = 0; // empty: the system's default
    virtual void setAudioDeviceUID(const QString& uid) = 0;
    virtual float audioDeviceVolume() const = 0;
    virtual void setAudioDeviceVolume(float volume) = 0; // at each step of a drag
    virtual void storeVolume(float volume) = 0;          // at its end
};

// Plays the sound of a preview on a device that the operator chooses, with a fader over its meter.
class HYPreviewAudioViewController : public ViewController {
public:
    explicit HYPreviewAudioViewController(const Weak<HYPreviewAudioPersistenceDataSource>& persistenceProvider);

    // How a player is steered; on the main thread.
    struct Player {
        std::function<void(const QString& uid)> setDevice; // empty: the system's default
        std::function<void(bool)> setMuted;
        std::function<void(float)> setVolume;
    };
    // Plays what brings its sound to the device itself. It is not metered.
    void setPlayer(const Player& player);
    void setPlayer(const Ref<PreviewPlayer>& player); // held weakly
    void setGain(float gain);
    // Who meters the sound by himself has his own switch to mute it, too. Before the view is loaded.
    void setIsAudioMeteringAllowed(bool isAllowed);

protected:
    QWidget* loadView() override;
    void viewWillAppear() override;
    void viewDidDisappear() override { observances_.clear(); }

private:
    void updateAudioDeviceMenu();
    void updatePlayerAudioDevice(const QString& uid);
    void volumeSliderMoved(double volume);
    void updateMetering();
    void toggleMute();
    void showMute();

    const Weak<HYPreviewAudioPersistenceDataSource> persistenceProvider_;
    const std::shared_ptr<PreviewLevels> levels_;
    Player player_;
    Weak<PreviewPlayer> meteredPlayer_;
    bool isAudioMeteringAllowed_ = true;
    PopUpButton* audioDevicePopUpButton_ = nullptr;
    HYAudioControl* volumeSlider_ = nullptr;
    QAbstractButton* muteButton_ = nullptr;
    std::vector<Token> observances_;
};

} // namespace vela
