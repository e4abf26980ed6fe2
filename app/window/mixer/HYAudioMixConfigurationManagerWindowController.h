#pragma once

#include "platform/ui/WindowController.h"

namespace vela {

class HYAudioGraph;
class HYAudioMixConfigurationManagerViewController;

// The application's one window of mixes. It shows those of the engine that it was given last, stays in front of the
// window in which it was opened, and closes when the engine ends.
class HYAudioMixConfigurationManagerWindowController : public WindowController {
public:
    static HYAudioMixConfigurationManagerWindowController& shared();
    // Without a mix it is the one that the user has last chosen here for that show.
    void showMix(const Ref<HYAudioGraph>& engine, uint32_t mix = 0xFFFFFFFF);
    // While the window is open it follows the show in which the user works.
    void followAudioEngine(const Ref<HYAudioGraph>& engine);

protected:
    void windowDidLoad() override;

private:
    void setAudioEngine(const Ref<HYAudioGraph>& engine, uint32_t mix);
    void stayInFrontOf(QWidget* other);

    Weak<HYAudioGraph> engine_;
    Ref<HYAudioMixConfigurationManagerViewController> manager_;
    Token endToken_;
};

} // namespace vela
