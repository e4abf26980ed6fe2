#pragma once

#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "app/window/mixer/HYAudioMixChooserViewController.h"

namespace vela {

class HYAudioMixConfigurationViewController;

// A mix chooser above the view of the chosen mix.
class HYAudioMixConfigurationManagerViewController : public ViewController,
                                                     public HYAudioMixChooserViewControllerDelegate {
public:
    // HYAudioNoMix is the one last chosen here for that engine, else the program's. The engine may be null.
    void showMix(const Ref<HYAudioGraph>& engine, uint32_t mix);
    bool hasMixes() const;

    uint32_t currentAudioMix() const override { return audioMix_; }
    void audioMixChooserSelectedAudioMix(uint32_t mix) override;
    bool allowsAudioMixWindow() const override { return false; }
    bool allowsNoAudio() const override { return false; }

protected:
    QWidget* loadView() override;

private:
    const Ref<HYAudioMixChooserViewController> chooser_ = make<HYAudioMixChooserViewController>();
    Ref<HYAudioMixConfigurationViewController> mixView_;
    uint32_t audioMix_ = HYAudioNoMix;
    Token removalToken_;
};

} // namespace vela
