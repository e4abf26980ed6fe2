#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class HYLayerEntryBackgroundView;
class HYThemeLiveButton;
class HYVideoLayerSetting;
class Menu;
class NameLabel;

// The line of one variant in the expanded row of its layer: its name, its Live button and its commands.
class HYLayerSettingViewController : public ViewController {
public:
    // `wantsSelection` makes the variant the one that is edited, and its layer the selected one.
    HYLayerSettingViewController(const Ref<HYVideoLayerSetting>& setting, std::function<void()> wantsSelection)
        : setting(setting), wantsSelection_(std::move(wantsSelection)) {}

    const Ref<HYVideoLayerSetting> setting;
    HYThemeLiveButton* liveView = nullptr;
    NameLabel* settingNameTextField = nullptr;

    void editSettingName();
    Menu* newMenu();

protected:
    QWidget* loadView() override;

private:
    void smallLiveButtonAction();
    void validateButtons();
    void layOut();

    const std::function<void()> wantsSelection_;
    HYLayerEntryBackgroundView* backgroundView_ = nullptr;
    std::vector<Token> tokens_;
};

} // namespace vela
